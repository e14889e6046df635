import type { Keyframe, Layer, PropValue } from "../../core/records";
import { util } from "../../core/util";
import { Anim } from "../anim/api";
import { heldKeys, moveKeys } from "../anim/moving";
import { isCounterpart } from "../pieces";
import { newId } from "../refs";
import { Project } from "./api";
import { lengthen, successorOf } from "./lengthen";
import { compIn, timeAround, timeInside } from "./within";

const TOLERANCE = 1e-6;

/** A keyframe that was copied to a later part of a cut clip, and its original. */
export interface Continued {
  layer: Layer;
  key: Keyframe;
  from: Layer;
  prop: string;
  source: Keyframe;
  /** The later clip: `layer` itself, or the clip whose nested composition contains `layer`. */
  clip: Layer;
}

/** Part of a movement: the keyframes of one property of one layer. */
interface MovedProperty {
  layer: Layer;
  prop: string;
  keys: Keyframe[];
}

function movedProperties(layers: readonly Layer[], keys: ReadonlySet<Keyframe>): MovedProperty[] {
  const lists = layers.flatMap((layer) =>
    Object.entries(layer.keys).map(([prop, list]) => ({ layer, prop, list })),
  );
  const parts = lists.map(({ list, ...of }) => ({ ...of, keys: list.filter((key) => keys.has(key)) }));
  return parts.filter(({ keys }) => keys.length);
}

/** Returns the value that differs from `other` as much as `value` differs from `pose`. */
function fromPose(value: PropValue, pose: PropValue | undefined, other: PropValue | undefined): PropValue {
  if (typeof value === "number") return value + (Number(other ?? 0) - Number(pose ?? 0));
  if (!Array.isArray(pose) || !Array.isArray(other) || other.length !== value.length)
    return Anim._copy(value);
  return value.map((one, i) => one + other[i]! - pose[i]!);
}

interface Span {
  from: number;
  to: number;
  /** Seconds between a time of the original movement and the same moment in the later clip. */
  by: number;
  /** Time (in the original movement) at which the difference between the resting poses of both layers is measured. */
  rest: number;
  fps: number;
  /**
   * Whether to copy the values unchanged. Otherwise the difference between the resting poses of the two layers is
   * added.
   */
  fixed?: boolean;
  restOf?: GoOnOptions["restOf"];
}

/** Copies a movement to another layer. Keyframes that this layer already has during the movement are replaced. */
function copyOnto(
  layer: Layer,
  { layer: from, prop, keys }: MovedProperty,
  { by, rest, fps, fixed, restOf, ...span }: Span,
): Omit<Continued, "clip">[] {
  const half = 0.5 / util.fpsOf(fps);
  const pose = Anim.valueRaw(from, prop, rest);
  const targetPose = restOf?.(Anim.sorted(layer, prop), rest + by) ?? Anim.valueRaw(layer, prop, rest + by);
  const other = fixed ? pose : targetPose;
  const copies = keys.map((key) => ({ ...util.clone(key), id: newId("k"), v: fromPose(key.v, pose, other) }));
  moveKeys(heldKeys(copies), by, fps);
  const kept = (layer.keys[prop] ?? []).filter(
    ({ t }) => t < span.from + by - half || t > span.to + by + half,
  );
  layer.keys[prop] = [...kept, ...copies].sort((a, b) => a.t - b.t);
  return copies.map((key, i) => ({ layer, key, from, prop, source: keys[i]! }));
}

function deleteKeys(parts: readonly MovedProperty[], keys: ReadonlySet<Keyframe>): void {
  for (const { layer, prop } of parts) layer.keys[prop] = layer.keys[prop]!.filter((key) => !keys.has(key));
}

function spanOf(keys: ReadonlySet<Keyframe>): { from: number; to: number } {
  const times = Array.from(keys, ({ t }) => t);
  return { from: Math.min(...times), to: Math.max(...times) };
}

interface GoOnOptions {
  /**
   * Time at which the movement ends, if that is later than its last keyframe. The caller must then make the
   * compositions long enough.
   */
  end?: number;
  /** Returns true for later clips that must not get the movement. */
  without?(clip: Layer): boolean;
  /**
   * Returns true for properties whose values are copied unchanged. For all others, the difference between the resting
   * poses of the two layers is added.
   */
  fixed?(prop: string): boolean;
  /**
   * Returns the value that the property has at rest, if the layer is in the middle of a movement at time `t`;
   * otherwise undefined.
   */
  restOf?(keys: readonly Keyframe[], t: number): PropValue | undefined;
}

/** Copies a movement to the corresponding layers inside a later part of a cut clip. */
function copyToLaterClip(
  clip: Layer,
  layers: readonly Layer[],
  parts: readonly MovedProperty[],
  spanOf: (prop: string) => Span,
): Continued[] {
  return parts.flatMap((part) => {
    const counterparts = layers.filter((one) => isCounterpart(one, part.layer));
    return counterparts.flatMap((layer) =>
      copyOnto(layer, part, spanOf(part.prop)).map((one) => ({ ...one, clip })),
    );
  });
}

/**
 * Continues a movement after a cut. `keys` are keyframes inside the composition that `host` shows. If `host` was cut,
 * each later piece has its own copy of the composition, so the movement is copied there. If the movement begins after
 * the cut, it is moved there instead. Returns the new keyframes.
 */
export function continueMovement(
  host: Layer | null | undefined,
  keys: ReadonlySet<Keyframe>,
  { end, without, fixed, restOf }: GoOnOptions = {},
): Continued[] {
  const home = host && compIn(host);
  const outer = host && Project.getCompData(Project.compIdOf(host))?.comp;
  if (!home || !outer || !keys.size) return [];
  const { from, to } = spanOf(keys);
  const parts = movedProperties(home.layers, keys);
  const made: Continued[] = [];
  for (let clip = successorOf(host); clip; clip = successorOf(clip)) {
    const begins = timeInside([host], clip.start);
    if (begins > (end ?? to) - TOLERANCE) break;
    const there = compIn(clip);
    if (!there || there.comp === home.comp || without?.(clip)) continue;
    const { fps } = there.comp;
    const by = util.exactTime(timeInside([clip], timeAround([host], from, outer.fps)) - from, fps);
    // A movement that ended before this later part of the clip must not change how the part begins.
    const span = { from, to, by, fps, restOf, rest: to <= begins ? to : from };
    made.push(...copyToLaterClip(clip, there.layers, parts, (prop) => ({ ...span, fixed: fixed?.(prop) })));
    if (end === undefined) lengthen(there.comp.id, to + by, { host: clip });
  }
  // The movement is only visible in later parts of the cut clip, so delete its keyframes in the first part.
  if (end === undefined && made.length && from > timeInside([host], Project.layerEnd(host)) - TOLERANCE)
    deleteKeys(parts, keys);
  return made;
}

/** If moved layers were cut, copies their movement to the later parts of these layers. Returns the new keyframes. */
export function continueOnPieces(
  layers: readonly Layer[],
  keys: ReadonlySet<Keyframe>,
  end: number,
): Continued[] {
  const { to } = spanOf(keys);
  const made: Continued[] = [];
  for (const part of movedProperties(layers, keys)) {
    for (let clip = successorOf(part.layer); clip && clip.start < end - TOLERANCE; clip = successorOf(clip)) {
      // This later part of the cut clip already contains keyframes of the movement, so nothing more must be copied.
      if (clip.keys[part.prop]?.some((key) => keys.has(key))) break;
      if (clip.start < to - TOLERANCE) continue;
      const fps = util.fpsOf(Project.getCompData(Project.compIdOf(clip))?.comp.fps);
      const span = { ...spanOf(new Set(part.keys)), by: 0, rest: to, fps };
      made.push(...copyOnto(clip, part, span).map((one) => ({ ...one, clip })));
    }
  }
  return made;
}
