import { App } from "../../core/app";
import { util } from "../../core/util";
import type { SnapTarget } from "./api";

export interface SnapHit {
  /** What to add to the edge that snapped. */
  delta: number;
  /** Where it lands. */
  t: number;
}

/** Screen pixels within which a clip edge, and a keyframe, is drawn to a target. */
const EDGE_REACH = 8;
export const KEY_REACH = 7;

type Visit = (t: number, kind: SnapTarget["k"]) => void;

/** The ids of the clips or keyframes that are being dragged: nothing snaps to itself. */
interface Dragged {
  clips?: ReadonlySet<string>;
  keys?: ReadonlySet<string>;
}

/**
 * Visits everything that clips and keyframes snap to, except for the playhead, which may move during a drag. Of two
 * equally near targets the earlier one counts.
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

/** The frames that are visited, each once: thousands of keyframes share few of them. */
function framesOf(walk: (visit: (t: number) => void) => void): number[] {
  const fps = util.fpsOf();
  const frames = new Set<number>();
  walk((t) => frames.add(util.frameOf(t, fps)));
  return Array.from(frames, (frame) => util.timeOfFrame(frame, fps));
}

/** Where dragged keyframes snap to. Unlike for clips, other keyframes come before the edges of clips. */
export function keySnapTimes(keys: ReadonlySet<string>): number[] {
  return framesOf((visit) => {
    visit(App.state.time);
    visitTargets({ keys }, (t, kind) => kind !== "clip" && visit(t));
    visitTargets({ keys }, (t, kind) => kind === "clip" && visit(t));
  });
}

/** The pair of target and edge that lie closest together, nearer than `reach` seconds. */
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
 * Snaps clip edges for the length of one drag: other clips stand still meanwhile, so their targets are
 * collected once. Only the playhead may run on.
 */
export function snapper(excludedIds: readonly string[] = []) {
  const others = framesOf((visit) => visitTargets({ clips: new Set(excludedIds) }, visit));
  return (edges: readonly number[], pps: number): SnapHit | null =>
    nearest([playhead(), ...others], edges, EDGE_REACH / pps);
}
