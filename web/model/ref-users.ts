import type { Layer } from "../core/records";
import { layersAside } from "./comp";
import { Project } from "./project/api";
import { namedBy, type RefKind } from "./refs";

/** The layers of all compositions that name the id in any of their fields. */
export function usersOf(kind: RefKind, id: string): Layer[] {
  return [...Project.allLayers(), ...layersAside()].filter((layer) => namedBy(layer, kind).has(id));
}
