import type { Layer } from "../core/records";
import { layersAside } from "./comp";
import { Project } from "./project/api";
import { namedBy, type RefKind } from "./refs";

/** Returns all ids of one kind that the layers refer to, even if their targets no longer exist. */
export const namedByAny = (layers: Iterable<Layer>, kind: RefKind): Set<string> =>
  new Set([...layers].flatMap((layer) => [...namedBy(layer, kind)]));

/** Returns the layers of all compositions that refer to the id. */
export function usersOf(kind: RefKind, id: string): Layer[] {
  return [...Project.allLayers(), ...layersAside()].filter((layer) => namedBy(layer, kind).has(id));
}
