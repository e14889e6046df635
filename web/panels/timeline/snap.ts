import { App } from "../../core/app";
import { util } from "../../core/util";
import type { SnapTarget } from "./api";

export interface SnapHit {
  /** Seconds to add to the dragged edge so that it lands on the snap target. */
  delta: number;
  /** Time of the snap target in seconds. */
  t: number;
}

/** A dragged clip edge snaps to targets within `EDGE_REACH` pixels, a dragged keyframe within `KEY_REACH` pixels. */
const EDGE_REACH = 8;
export const KEY_REACH = 7;

type Visit = (t: number, kind: SnapTarget["k"]) => void;

/** Ids of the clips or keyframes being dragged. They must not snap to themselves. */
interface Dragged {
  clips?: ReadonlySet<string>;
  keys?: ReadonlySet<string>;
}

/**
 * Calls `visit` for each snap target except the playhead, which may move during a drag. If two targets are equally
 * near, the one visited first wins.
 */
function visitTargets({ clips, keys }: Dragged, visit: Visit): void {
  const { comp, layers } = App.project;
  visit(0, "comp");
  visit(comp.duration, "comp");
  for (const layer of layers) {
    if (clips?.has(layer.id)) continue;
    visit(layer.start, "clip");
    visit(layer.start + layer.dur, "clip");
    for (const list of Object.values(layer.keys)) {
      for (const key of list) if (!keys?.has(key.id)) visit(key.t, "key");
    }
  }
}

const playhead = (): number => util.snapTime(App.state.time);

export function snapTargets(excludedIds: readonly string[] = []): SnapTarget[] {
  const targets: SnapTarget[] = [{ t: playhead(), k: "playhead" }];
  visitTargets({ clips: new Set(excludedIds) }, (t, k) => targets.push({ t: util.snapTime(t), k }));
  return targets;
}

/**
 * Rounds all times that `walk` visits to frames and returns each frame's time once. Thousands of keyframes often
 * share few frames.
 */
function framesOf(walk: (visit: (t: number) => void) => void): number[] {
  const fps = util.fpsOf();
  const frames = new Set<number>();
  walk((t) => frames.add(util.frameOf(t, fps)));
  return Array.from(frames, (frame) => util.timeOfFrame(frame, fps));
}

/**
 * Returns the times to which dragged keyframes snap. Other keyframes come first, so they win against clip edges at
 * the same distance.
 */
export function keySnapTimes(keys: ReadonlySet<string>): number[] {
  return framesOf((visit) => {
    visit(App.state.time);
    visitTargets({ keys }, (t, kind) => kind !== "clip" && visit(t));
    visitTargets({ keys }, (t, kind) => kind === "clip" && visit(t));
  });
}

/**
 * Finds the snap target that is nearest to any of the dragged edges; null if all are at least `reach` seconds away.
 */
export function nearest(targets: readonly number[], edges: readonly number[], reach: number): SnapHit | null {
  let best = reach;
  let hit: SnapHit | null = null;
  for (const t of targets) {
    for (const edge of edges) {
      const distance = Math.abs(t - edge);
      if (distance >= best) continue;
      best = distance;
      hit = { delta: t - edge, t };
    }
  }
  return hit;
}

/**
 * Returns a function that snaps clip edges during one drag. The other clips don't move meanwhile, so their edges are
 * collected only once; the playhead may move.
 */
export function snapper(excludedIds: readonly string[] = []) {
  const others = framesOf((visit) => visitTargets({ clips: new Set(excludedIds) }, visit));
  return (edges: readonly number[], pps: number): SnapHit | null =>
    nearest([playhead(), ...others], edges, EDGE_REACH / pps);
}
