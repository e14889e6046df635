import type { Layer } from "../core/records";
import { layersAside } from "./comp";
import { Project } from "./project/api";
import { namedBy, type RefKind } from "./refs";

/**
 * Returns all ids of one kind, such as media ids, to which these layers refer. Ids of deleted things are included.
 */
export const namedByAny = (layers: Iterable<Layer>, kind: RefKind): Set<string> =>
  new Set([...layers].flatMap((layer) => [...namedBy(layer, kind)]));

/**
 * Returns all layers of the project that refer to this id, for example all layers that use a media item. Includes
 * layers whose types this version of the program doesn't know (`layersAside`).
 */
export function usersOf(kind: RefKind, id: string): Layer[] {
  return [...Project.allLayers(), ...layersAside()].filter((layer) => namedBy(layer, kind).has(id));
}
