import { App } from "../core/app";
import type { Layer } from "../core/records";
import { Anim } from "../model/anim/api";
import { isShown } from "../model/moment";
import { allCarriersOf, outermost } from "../model/project/carriers";
import type { PlaceProp } from "../model/project/standing";

/**
 * Returns the layers whose property `prop` a drag must change, so that all `selected` layers move, turn or grow together.
 * Layers that are carried by other selected ones are left out, because they change along with them.
 *
 * Some of the selected clips may not be visible at the playhead. If such a clip has an animation of its own, with
 * keyframes at other times than the visible ones, it stays as it is: the user wouldn't see how a further keyframe changes
 * the animation.
 *
 * `leadersOf` returns the layers that must be dragged in place of the given ones.
 */
export function draggedLayers(
  selected: readonly Layer[],
  prop: PlaceProp,
  leadersOf = (layers: readonly Layer[]): readonly Layer[] => layers,
): Layer[] {
  const { time } = App.state;
  const dragged = outermost(leadersOf(selected), time, prop);
  // A parent may have ended before a visible layer that it carries. It has to be dragged for that layer's sake.
  const visible = leadersOf(selected.filter((layer) => isShown(layer, time)));
  const movingVisible = new Set(visible.flatMap((layer) => [layer, ...allCarriersOf(layer, time, prop)]));
  const keyTimes = (layer: Layer) =>
    Anim.sorted(layer, prop)
      .map(({ t }) => t)
      .join();
  const visibleTimes = new Set(dragged.filter((layer) => movingVisible.has(layer)).map(keyTimes));
  const isAnimatedAlone = (layer: Layer) => Anim.hasKeys(layer, prop) && !visibleTimes.has(keyTimes(layer));
  return dragged.filter((layer) => movingVisible.has(layer) || !isAnimatedAlone(layer));
}
