import { App } from "../../../core/app";
import type { TimelineView } from "../../../panels/timeline/api";
import type { Box } from "../../../panels/timeline/gestures/box";
import { type PlacedKey, showSelectedKeys } from "../../../panels/timeline/keys/places";
import { selectKeys } from "../../../panels/timeline/keys/select";
import { markKeys } from "../../../shell/commands/targets";

/** Pixels by which a keyframe may lie outside the selection rectangle and still be selected. */
const MARGIN_PX = 4;

export interface PickOptions {
  /**
   * Whether the keyframes in the selection rectangle are added to those in `base`, which were selected before.
   * Otherwise, only keyframes of one layer are selected.
   */
  adds: boolean;
  base: readonly string[];
  /**
   * Id of the layer in whose row the user began to drag the selection rectangle. If only keyframes of one layer can
   * be selected, this layer is preferred.
   */
  anchor?: string;
}

/** Returns the keyframes inside a selection rectangle of the timeline. */
export function keysIn(keys: readonly PlacedKey[], { left, top, right, bottom }: Box): PlacedKey[] {
  return keys.filter(
    ({ x, y }) =>
      left - MARGIN_PX <= x && x <= right + MARGIN_PX && top - MARGIN_PX <= y && y <= bottom + MARGIN_PX,
  );
}

export function pickIds(inside: readonly PlacedKey[], { adds, base, anchor }: PickOptions): string[] {
  const only = inside.find(({ layerId }) => layerId === anchor) ?? inside[0];
  const counted = adds ? inside : inside.filter(({ layerId }) => layerId === only?.layerId);
  return [...new Set([...base, ...counted.map(({ id }) => id)])];
}

/** Converts a rectangle from window coordinates to coordinates of the timeline's content. */
export function onContent(tl: TimelineView, { left, top, right, bottom }: Box): Box {
  const content = tl.inner.getBoundingClientRect();
  return {
    left: left - content.left,
    right: right - content.left,
    top: top - content.top,
    bottom: bottom - content.top,
  };
}

/** Selects the keyframes with these ids and immediately marks them in the timeline. */
export function select(tl: TimelineView, ids: string[]): void {
  markKeys(ids);
  showSelectedKeys(tl);
}

/** Selects the layers of the picked keyframes, in the order of their rows. */
export function selectKeyLayers(keys: readonly PlacedKey[]): void {
  const selected = new Set(App.state.selectedKeys);
  const layers = new Set(keys.filter(({ id }) => selected.has(id)).map(({ layerId }) => layerId));
  const ids = [...layers].filter((id) => App.getLayer(id));
  if (ids.length) selectKeys(App.state.selectedKeys, ids);
}

export function announce(): void {
  App.emit("keys:selected", { ids: [...App.state.selectedKeys] });
}
