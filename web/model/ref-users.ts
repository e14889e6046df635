import type { Layer } from "../core/records";
import { layersAside } from "./comp";
import { Project } from "./project/api";
import { namedBy, type RefKind } from "./refs";

/** The ids of one kind that any of the layers names, also those of what is gone. */
export const namedByAny = (layers: Iterable<Layer>, kind: RefKind): Set<string> =>
  new Set([...layers].flatMap((layer) => [...namedBy(layer, kind)]));

/** The layers of all compositions that name the id in any of their fields. */
export function usersOf(kind: RefKind, id: string): Layer[] {
  return [...Project.allLayers(), ...layersAside()].filter((layer) => namedBy(layer, kind).has(id));
}
