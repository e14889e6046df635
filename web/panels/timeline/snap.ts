import { App } from "../../core/app";
import type { Layer } from "../../core/records";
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

function visitEdges({ start, dur }: Layer, visit: Visit): void {
  visit(start, "clip");
  visit(start + dur, "clip");
}

function visitKeys(layer: Layer, visit: Visit, dragged?: ReadonlySet<string>): void {
  for (const list of Object.values(layer.keys)) {
    for (const key of list) if (!dragged?.has(key.id)) visit(key.t, "key");
  }
}

/** What clips snap to, in the order that decides between equally near targets; the playhead is the very first. */
function visitTargets(excludedIds: readonly string[], visit: Visit): void {
  const excluded = new Set(excludedIds);
  visit(0, "comp");
  visit(App.project.comp.duration, "comp");
  for (const layer of App.project.layers) {
    if (excluded.has(layer.id)) continue;
    visitEdges(layer, visit);
    visitKeys(layer, visit);
  }
}

const playhead = (): number => util.snapTime(App.state.time);

export function snapTargets(excludedIds: readonly string[] = []): SnapTarget[] {
  const targets: SnapTarget[] = [{ t: playhead(), k: "playhead" }];
  visitTargets(excludedIds, (t, k) => targets.push({ t: util.snapTime(t), k }));
  return targets;
}

/** The frames that are visited, each once: thousands of keyframes share few of them. */
function framesOf(walk: (visit: Visit) => void): number[] {
  const fps = util.fpsOf();
  const frames = new Set<number>();
  walk((t) => frames.add(util.frameOf(t, fps)));
  return Array.from(frames, (frame) => util.timeOfFrame(frame, fps));
}

/** Where dragged keyframes snap to: the keys that stay come before all clip edges. */
export function keySnapTimes(dragged: ReadonlySet<string>): number[] {
  const { layers, comp } = App.project;
  return framesOf((visit) => {
    for (const t of [App.state.time, 0, comp.duration]) visit(t, "comp");
    for (const layer of layers) visitKeys(layer, visit, dragged);
    for (const layer of layers) visitEdges(layer, visit);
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
  const others = framesOf((visit) => visitTargets(excludedIds, visit));
  return (edges: readonly number[], pps: number): SnapHit | null =>
    nearest([playhead(), ...others], edges, EDGE_REACH / pps);
}
