import { App } from "../../../core/app";
import type { TimelineView } from "../../../panels/timeline/api";
import type { Box } from "../../../panels/timeline/gestures/box";
import { type PlacedKey, showSelectedKeys } from "../../../panels/timeline/keys/places";
import { selectKeys } from "../../../panels/timeline/keys/select";

/** Pixels by which a keyframe may lie outside a rectangle. */
const NEAR = 4;

export interface PickOptions {
  /** Keyframes of all layers count, in addition to `base`; else those of one layer. */
  adds: boolean;
  base: readonly string[];
  /** The layer that comes first when only one counts. */
  anchor?: string;
}

/** The keyframes in a rectangle of the content. */
export function keysIn(keys: readonly PlacedKey[], { left, top, right, bottom }: Box): PlacedKey[] {
  return keys.filter(
    ({ x, y }) => left - NEAR <= x && x <= right + NEAR && top - NEAR <= y && y <= bottom + NEAR,
  );
}

export function pickIds(inside: readonly PlacedKey[], { adds, base, anchor }: PickOptions): string[] {
  const only = inside.find(({ layerId }) => layerId === anchor) ?? inside[0];
  const counted = adds ? inside : inside.filter(({ layerId }) => layerId === only?.layerId);
  return [...new Set([...base, ...counted.map(({ id }) => id)])];
}

/** Client pixels become pixels of the timeline's content. */
export function onContent(tl: TimelineView, { left, top, right, bottom }: Box): Box {
  const content = tl.inner.getBoundingClientRect();
  return {
    left: left - content.left,
    right: right - content.left,
    top: top - content.top,
    bottom: bottom - content.top,
  };
}

/** Makes the picked keyframes the selection; the marks show it at once. */
export function select(tl: TimelineView, ids: string[]): void {
  App.state.selectedKeys = ids;
  showSelectedKeys(tl);
}

/** Who picks keyframes wants to work on their layers: they become the selected ones, in row order. */
export function selectKeyLayers(keys: readonly PlacedKey[]): void {
  const selected = new Set(App.state.selectedKeys);
  const layers = new Set(keys.filter(({ id }) => selected.has(id)).map(({ layerId }) => layerId));
  const ids = [...layers].filter((id) => App.getLayer(id));
  if (ids.length) selectKeys(App.state.selectedKeys, ids);
}

export function announce(): void {
  App.emit("keys:selected", { ids: [...App.state.selectedKeys] });
}
