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
export interface CopiedKeyframe {
  layer: Layer;
  key: Keyframe;
  from: Layer;
  prop: string;
  source: Keyframe;
  /** The later part of the cut clip: either `layer` itself, or the clip whose nested composition contains `layer`. */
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

/**
 * Adapts a value of a movement to another layer. The difference between the values that both layers have without the
 * movement is added.
 */
function adaptedValue(
  value: PropValue,
  sourceRest: PropValue | undefined,
  targetRest: PropValue | undefined,
): PropValue {
  if (typeof value === "number") return value + (Number(targetRest ?? 0) - Number(sourceRest ?? 0));
  if (!Array.isArray(sourceRest) || !Array.isArray(targetRest) || targetRest.length !== value.length)
    return Anim._copy(value);
  return value.map((one, i) => one + targetRest[i]! - sourceRest[i]!);
}

/** Tells how a movement is copied from one layer to another. */
interface Span {
  /** Start and end of the original movement in seconds. */
  from: number;
  to: number;
  /** Seconds by which the copied keyframes are shifted. */
  by: number;
  /**
   * Time of the original movement at which the values of both layers are compared. Their difference is added to the
   * copied values, so that the other layer moves from its own position.
   */
  rest: number;
  fps: number;
  /** Whether the other layer gets exactly the same values. Otherwise it moves from its own position. */
  fixed?: boolean;
  /**
   * Returns the value that the other layer has at rest, if this layer is in the middle of another movement at time
   * `t`.
   */
  restOf?: GoOnOptions["restOf"];
}

/**
 * Copies the keyframes of a movement to another layer. Keyframes that this layer already has during the movement are
 * replaced. The options are explained at `Span`.
 */
function copyOnto(
  layer: Layer,
  { layer: from, prop, keys }: MovedProperty,
  { by, rest, fps, fixed, restOf, ...span }: Span,
): Omit<CopiedKeyframe, "clip">[] {
  const half = 0.5 / util.fpsOf(fps);
  const pose = Anim.valueRaw(from, prop, rest);
  const targetPose = restOf?.(Anim.sorted(layer, prop), rest + by) ?? Anim.valueRaw(layer, prop, rest + by);
  const other = fixed ? pose : targetPose;
  const copies = keys.map((key) => ({
    ...util.clone(key),
    id: newId("k"),
    v: adaptedValue(key.v, pose, other),
  }));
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

/** Options for copying a movement to the later parts of a cut clip. */
interface GoOnOptions {
  /**
   * Time at which the movement ends, if that is later than its last keyframe. If this option is set, the caller must
   * make the nested compositions long enough for the movement.
   */
  end?: number;
  /** Returns true for those later parts of the cut clip that must not get the movement. */
  without?(clip: Layer): boolean;
  /**
   * Returns true if all parts of the cut clip must get exactly the same values for this property. Otherwise the
   * movement begins at the value that the property has in the respective part.
   */
  fixed?(prop: string): boolean;
  /**
   * Returns the value that the property has at rest, if the layer is in the middle of a movement at time `t`;
   * otherwise undefined.
   */
  restOf?(keys: readonly Keyframe[], t: number): PropValue | undefined;
}

/**
 * Copies a movement to a later part of a cut clip. This part has its own nested composition, and `layers` are the
 * layers in it.
 */
function copyToLaterPart(
  clip: Layer,
  layers: readonly Layer[],
  parts: readonly MovedProperty[],
  spanOf: (prop: string) => Span,
): CopiedKeyframe[] {
  return parts.flatMap((part) => {
    const counterparts = layers.filter((one) => isCounterpart(one, part.layer));
    return counterparts.flatMap((layer) =>
      copyOnto(layer, part, spanOf(part.prop)).map((one) => ({ ...one, clip })),
    );
  });
}

/**
 * Makes a movement go on after a cut. `host` is a clip that shows a nested composition, and `keys` are keyframes in
 * this composition. If `host` was cut, each later part of the clip shows its own copy of the composition, so the
 * keyframes are copied there too. Returns the copies.
 */
export function continueMovement(
  host: Layer | null | undefined,
  keys: ReadonlySet<Keyframe>,
  { end, without, fixed, restOf }: GoOnOptions = {},
): CopiedKeyframe[] {
  const home = host && compIn(host);
  const outer = host && Project.getCompData(Project.compIdOf(host))?.comp;
  if (!home || !outer || !keys.size) return [];
  const { from, to } = spanOf(keys);
  const parts = movedProperties(home.layers, keys);
  const made: CopiedKeyframe[] = [];
  for (let clip = successorOf(host); clip; clip = successorOf(clip)) {
    const begins = timeInside([host], clip.start);
    if (begins > (end ?? to) - TOLERANCE) break;
    const there = compIn(clip);
    if (!there || there.comp === home.comp || without?.(clip)) continue;
    const { fps } = there.comp;
    const by = util.exactTime(timeInside([clip], timeAround([host], from, outer.fps)) - from, fps);
    // If the movement has ended before this part of the cut clip begins, the picture in this part must not change.
    // The copied values are then adapted to the end of the movement (`to`), otherwise to its start.
    const span = { from, to, by, fps, restOf, rest: to <= begins ? to : from };
    made.push(...copyToLaterPart(clip, there.layers, parts, (prop) => ({ ...span, fixed: fixed?.(prop) })));
    if (end === undefined) lengthen(there.comp.id, to + by, { host: clip });
  }
  // The movement is only visible in later parts of the cut clip, so delete its keyframes in the first part.
  if (end === undefined && made.length && from > timeInside([host], Project.layerEnd(host)) - TOLERANCE)
    deleteKeys(parts, keys);
  return made;
}

/**
 * `keys` are the keyframes of a movement that lasts until `end`. If a moved layer was cut, copies these keyframes to
 * the parts of the layer that begin after the last keyframe but before `end`. Returns the copies.
 */
export function continueOnPieces(
  layers: readonly Layer[],
  keys: ReadonlySet<Keyframe>,
  end: number,
): CopiedKeyframe[] {
  const { to } = spanOf(keys);
  const made: CopiedKeyframe[] = [];
  for (const part of movedProperties(layers, keys)) {
    for (let clip = successorOf(part.layer); clip && clip.start < end - TOLERANCE; clip = successorOf(clip)) {
      // This part of the cut clip already has keyframes of the movement, so neither this part nor later ones need
      // copies.
      if (clip.keys[part.prop]?.some((key) => keys.has(key))) break;
      if (clip.start < to - TOLERANCE) continue;
      const fps = util.fpsOf(Project.getCompData(Project.compIdOf(clip))?.comp.fps);
      const span = { ...spanOf(new Set(part.keys)), by: 0, rest: to, fps };
      made.push(...copyOnto(clip, part, span).map((one) => ({ ...one, clip })));
    }
  }
  return made;
}
