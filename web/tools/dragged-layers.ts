import { App } from "../core/app";
import type { Layer } from "../core/records";
import { Anim } from "../model/anim/api";
import { isShown } from "../model/moment";
import { allCarriersOf, outermost } from "../model/project/carriers";
import type { PlaceProp } from "../model/project/standing";

/** Whether the property changes during the layer's keyframes. */
const isMoving = (layer: Layer, prop: PlaceProp): boolean =>
  new Set(Anim.sorted(layer, prop).map(({ v }) => String(v))).size > 1;

/**
 * Returns the layers whose property `prop` a drag must change, so that all `selected` layers move, turn or grow together.
 * Layers that are carried by other selected ones are left out, because they change along with them.
 *
 * Some of the selected clips may not be visible at the playhead. Such a clip stays as it is if it has a movement of its
 * own, which has no keyframe at the same time as a visible clip: the user wouldn't see how a further keyframe changes the
 * movement.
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
  const keyTimes = (layer: Layer) => Anim.sorted(layer, prop).map(({ t }) => t);
  const visible = leadersOf(selected.filter((layer) => isShown(layer, time)));
  const visibleTimes = new Set(visible.flatMap(keyTimes));
  const hasOwnMovement = (layer: Layer) =>
    !visible.includes(layer) && isMoving(layer, prop) && !keyTimes(layer).some((t) => visibleTimes.has(t));
  const staying = new Set(dragged.filter(hasOwnMovement));
  if (!staying.size) return dragged;
  // A parent may have ended before a visible layer that it carries. It has to be dragged for that layer's sake.
  for (const layer of [...visible, ...App.project.layers.filter((one) => isShown(one, time))])
    for (const carrier of allCarriersOf(layer, time, prop)) staying.delete(carrier);
  return dragged.filter((layer) => !staying.has(layer));
}
