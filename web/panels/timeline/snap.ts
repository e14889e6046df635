import { App } from "../../core/app";
import type { Keyframe, Layer } from "../../core/records";
import type { SnapTarget } from "./api";

export interface SnapHit {
  /** What to add to the edge that snapped. */
  delta: number;
  /** Where it lands. */
  t: number;
}

/** Screen pixels within which a clip edge, and a keyframe, is drawn to a target. */
export const EDGE_REACH = 8;
export const KEY_REACH = 7;

const allKeys = (layer: Layer): Keyframe[] => Object.values(layer.keys).flat();

function target(k: SnapTarget["k"], t: number): SnapTarget {
  return { t: App.util.snapTime(t), k };
}

const playhead = () => target("playhead", App.state.time);

const frame = () => [playhead(), target("comp", 0), target("comp", App.project.comp.duration)];

const edges = (layer: Layer) => [target("clip", layer.start), target("clip", layer.start + layer.dur)];

const keys = (layer: Layer, dragged?: ReadonlySet<string>) =>
  allKeys(layer).flatMap((key) => (dragged?.has(key.id) ? [] : [target("key", key.t)]));

/** Where clips snap to, in the order that decides between equally near ones. */
export function snapTargets(excludedIds: readonly string[] = []): SnapTarget[] {
  const excluded = new Set(excludedIds);
  const others = App.project.layers.filter((layer) => !excluded.has(layer.id));
  return [...frame(), ...others.flatMap((layer) => [...edges(layer), ...keys(layer)])];
}

/** Where dragged keyframes snap to: the keys that stay come before all clip edges. */
export function keySnapTargets(dragged: ReadonlySet<string>): SnapTarget[] {
  const { layers } = App.project;
  return [...frame(), ...layers.flatMap((layer) => keys(layer, dragged)), ...layers.flatMap(edges)];
}

/** The pair of target and edge that lie closest together, nearer than `reach` seconds. */
export function nearest(
  targets: readonly SnapTarget[],
  times: readonly number[],
  reach: number,
): SnapHit | null {
  let best = reach;
  let hit: SnapHit | null = null;
  for (const { t } of targets) {
    for (const time of times) {
      const distance = Math.abs(t - time);
      if (distance >= best) continue;
      best = distance;
      hit = { delta: t - time, t };
    }
  }
  return hit;
}

/**
 * Snapping for the length of one drag: other clips stand still meanwhile, so their targets are collected
 * once. Only the playhead may run on.
 */
export function snapper(excludedIds: readonly string[]) {
  const targets = snapTargets(excludedIds);
  return (times: readonly number[], pps: number): SnapHit | null => {
    targets[0] = playhead();
    return nearest(targets, times, EDGE_REACH / pps);
  };
}
