import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { pieceAt } from "../../../../model/pieces";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";

export const isSkel: SkeletonApi["isSkeleton"] = (layer) => layer?.type === "skeleton";

/** Returns the skeleton layers of the open composition. */
export const skels = (): Layer[] => App.project.layers.filter(isSkel);

/**
 * Returns the skeleton layer with this id. Searches only the composition that is being drawn or edited, since a bone
 * can't move layers of other compositions.
 *
 * If the skeleton was cut into several clips, returns the clip at the time `t`.
 */
export function findSkel(id: string | null | undefined, t?: number): Layer | null {
  if (!id) return null;
  const layers = Renderer.curLayers();
  const found = layers.find((layer) => layer.id === id && isSkel(layer)) ?? null;
  return found && t !== undefined ? pieceAt(found, t, layers) : found;
}

/**
 * Returns the skeleton whose bones are selected. If it was cut into several clips, returns the clip at the playhead: its
 * bones are those that the user sees.
 */
export const chosenSkel = (): Layer | null => {
  const layer = App.getLayer(Skeleton.sel.s);
  return layer && isSkel(layer) ? pieceAt(layer, App.state.time) : null;
};

/** Returns the ids of the selected bones of this skeleton. */
export const chosenBones = (skeleton: Layer | null): string[] =>
  skeleton && chosenSkel() === skeleton ? Skeleton.sel.bones : [];
