import { App } from "../../../core/app";
import type { Keyframe, Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { Inplace } from "../../../model/inplace/api";
import { keyFilters, type TimelineView } from "../api";

/** Returns the keyframes of a property that the timeline shows. Filters may hide some. */
export function shownKeys(layer: Layer, prop: string): Keyframe[] {
  const keys = Anim.sorted(layer, prop);
  const filters = keyFilters.sorted();
  if (!filters.length) return keys;
  return keys.filter((key) => !filters.some((filter) => filter.hides(key, layer)));
}

/** Position of a keyframe's mark in pixels, measured from the top-left corner of the timeline's content. */
export interface PlacedKey {
  id: string;
  layerId: string;
  x: number;
  y: number;
}

/**
 * Returns the positions of all keyframes in the rows of the edited composition, even of those outside the visible
 * part of the timeline.
 */
export function placedKeys(tl: TimelineView): PlacedKey[] {
  const { top: contentTop } = tl.inner.getBoundingClientRect();
  const context = Inplace.ctxKey();
  return [...tl.rows.querySelectorAll<HTMLElement>(".tl-row.prop")].flatMap((row) => {
    const { layer: layerId = "", prop = "", ipctx = "" } = row.dataset;
    const layer = ipctx === context && App.getLayer(layerId);
    if (!layer) return [];
    const { top, height } = row.getBoundingClientRect();
    const y = top + height / 2 - contentTop;
    return shownKeys(layer, prop).map((key) => ({ id: key.id, layerId, x: tl.api.timeToX(key.t), y }));
  });
}

/** Updates the marks of keyframes after the selection of keyframes has changed, without a full render. */
export function showSelectedKeys(tl: TimelineView): void {
  const selected = new Set(App.state.selectedKeys);
  for (const mark of tl.rows.querySelectorAll<HTMLElement>(".kf")) {
    mark.classList.toggle("sel", selected.has(mark.dataset["kid"]!));
  }
}
