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
 * layers whose types this version of the program doesn't know (`layersAside`), and layers that a cut has removed from a
 * composition but that can be restored.
 */
export function usersOf(kind: RefKind, id: string): Layer[] {
  return [...Project.storedLayers(), ...layersAside()].filter((layer) => namedBy(layer, kind).has(id));
}

/**
 * Returns a function that tells whether a layer may be visible in the picture. A hidden layer may be visible because
 * another layer uses it, for example as its matte or as its drawing hand. If a layer is used in this way, all clips of
 * its timeline row and all parts of the same cut clip count as visible.
 */
export function findShowable(layers: readonly Layer[]): (layer: Layer) => boolean {
  let usedIds: Set<string | undefined> | null = null;
  const findUsedIds = () => {
    const ids = namedByAny(layers, "layer");
    const usedLayers = layers.filter(({ id }) => ids.has(id));
    return new Set(usedLayers.flatMap(({ id, row, pieceOf }) => [id, row, pieceOf]).filter(Boolean));
  };
  return ({ visible, id, row, pieceOf }) => {
    if (visible) return true;
    usedIds ??= findUsedIds();
    return [id, row, pieceOf].some((one) => usedIds!.has(one));
  };
}
