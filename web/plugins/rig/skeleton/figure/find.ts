import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { pieceAt } from "../../../../model/pieces";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";

export const isSkel: SkeletonApi["isSkeleton"] = (layer) => layer?.type === "skeleton";

/** The skeletons of the open composition. */
export const skels = (): Layer[] => App.project.layers.filter(isSkel);

/**
 * Among the layers being drawn or edited: a binding acts only inside its skeleton's composition. With a time it is the
 * piece that stands there, when the skeleton was cut.
 */
export function findSkel(id: string | null | undefined, t?: number): Layer | null {
  if (!id) return null;
  const layers = Renderer.curLayers();
  const found = layers.find((layer) => layer.id === id && isSkel(layer)) ?? null;
  return found && t !== undefined ? pieceAt(found, t, layers) : found;
}

/** The skeleton whose bones are chosen. */
export const chosenSkel = (): Layer | null => {
  const layer = App.getLayer(Skeleton.sel.s);
  return isSkel(layer) ? layer : null;
};

/** The bones of this skeleton that are chosen. */
export const chosenBones = (s: Layer | null): string[] =>
  s && Skeleton.sel.s === s.id ? Skeleton.sel.bones : [];

export const finding = {
  isSkeleton: isSkel,

  activeSkel() {
    const selected = App.getSelectedLayer();
    return (
      chosenSkel() ?? (isSkel(selected) ? selected : null) ?? skels().find(({ visible }) => visible) ?? null
    );
  },
} satisfies Partial<SkeletonApi>;
