import { App } from "../../core/app";
import type { Point } from "../../core/geometry";
import type { Layer, PropValue } from "../../core/records";
import { Renderer } from "../../engine/renderer/api";
import { Draw, type DrawApi, type DrawingData, type FrameMove, frameFollowers, pointSteps } from "./api";

/** Adds a distance to a point, or to the position of a rectangle. */
export const moved = <T extends PropValue | undefined>(value: T, { x, y }: Point): T =>
  Array.isArray(value) && value.length > 1 ? ([value[0]! + x, value[1]! + y, ...value.slice(2)] as T) : value;

/** Adds a distance to all keyframes of a position property. */
export function moveKeys(layer: Layer, prop: string, by: Point): void {
  for (const key of layer.keys[prop] ?? []) key.v = moved(key.v, by);
}

export const times = <T extends PropValue>(value: T, factor: number): T =>
  (Array.isArray(value) ? value.map((v) => v * factor) : (value as number) * factor) as T;

/** Multiplies the values of all keyframes of a property. */
export function multiplyKeys(layer: Layer, prop: string, factor: number): void {
  for (const key of layer.keys[prop] ?? []) key.v = times(key.v, factor);
}

frameFollowers.add({
  id: "anchor",
  order: 10,
  saved: true,
  move(layer, { local }) {
    layer.anchor = moved(layer.anchor ?? [0, 0], local);
    moveKeys(layer, "anchor", local);
  },
  enlarge(layer, factor) {
    layer.anchor = times(layer.anchor, factor);
    multiplyKeys(layer, "anchor", factor);
  },
});

frameFollowers.add({
  id: "children",
  order: 20,
  saved: true,
  move(layer, { local }) {
    const [x, y] = moved(layer.childShift ?? [0, 0], local);
    if (x || y) layer.childShift = [x, y];
    else delete layer.childShift;
  },
  fields: ["childShift"],
  enlarge(layer, factor) {
    if (layer.childShift) layer.childShift = times(layer.childShift, factor);
  },
});

frameFollowers.add({
  id: "picture",
  order: 50,
  saved: true,
  move({ data }, { pixels }) {
    const { imgRect } = data as DrawingData;
    if (imgRect) (data as DrawingData).imgRect = moved(imgRect, pixels);
  },
});

const still: Point = { x: 0, y: 0 };

export const frames = {
  moveFrame(layer, by, restored = false) {
    frameFollowers.each((follower) => {
      if (!(restored && follower.saved)) follower.move?.(layer, by);
    });
  },

  _shiftLocal(layer, x, y) {
    if (x || y) Draw.moveFrame(layer, { pixels: still, local: { x, y } });
  },

  needsFixedSize: (layer) => frameFollowers.sorted().some((follower) => follower.needsFixedSize?.(layer)),
  needsTightBitmap: (layer) => frameFollowers.sorted().some((follower) => follower.needsTightBitmap?.(layer)),
} satisfies Partial<DrawApi>;

/**
 * Returns how many pixels to add before and after a bitmap's side of length `size`, so that the side reaches from
 * `start` to `end`. The new side is at most `maxLength` long.
 */
export function roomBeside(
  size: number,
  start: number,
  end: number,
  maxLength: number,
): [before: number, after: number] {
  const before = Math.max(0, Math.ceil(-start));
  const after = Math.max(0, Math.ceil(end - size));
  const free = Math.max(0, maxLength - size);
  if (before + after <= free) return [before, after];
  const share = before / (before + after);
  return [Math.floor(free * share), Math.floor(free - free * share)];
}

/** Describes the change from one bitmap size to another. The old pixels start at (x, y) in the new bitmap. */
export function frameMove(
  from: { w: number; h: number },
  to: { w: number; h: number },
  x: number,
  y: number,
): FrameMove {
  return { from, pixels: { x, y }, local: { x: x + (from.w - to.w) / 2, y: y + (from.h - to.h) / 2 } };
}

export const points = {
  toLocal(layer, x, y) {
    const t = App.state.time;
    let point = Renderer.toLocal(layer, t, x, y);
    pointSteps.each((step) => {
      point = step.toRest(layer, point, t) ?? point;
    });
    const { w, h } = Renderer.layerSize(layer, t);
    return { x: point.x + w / 2, y: point.y + h / 2 };
  },

  bentPoints(layer, points) {
    const t = App.state.time;
    const { w, h } = Renderer.layerSize(layer, t);
    const shown = points.map((value, i) => value - (i % 2 ? h : w) / 2);
    const steps = pointSteps.sorted().toReversed();
    const isBent = steps.filter((step) => step.fromRest(layer, shown, t)).length > 0;
    return isBent ? shown.map((value, i) => value + (i % 2 ? h : w) / 2) : null;
  },

  sizeFor(layer, size) {
    const [a, b, c, d] = Renderer.worldMatrix(layer, App.state.time);
    return size / Math.max(0.001, (Math.hypot(a, b) + Math.hypot(c, d)) / 2);
  },
} satisfies Partial<DrawApi>;
