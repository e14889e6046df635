import type { Keyframe, Layer, PropValue } from "../../core/records";
import { util } from "../../core/util";
import { Anim } from "../anim/api";
import { moveKeys, withTimesBefore } from "../anim/moving";
import { isCounterpart } from "../pieces";
import { newId } from "../refs";
import { Project } from "./api";
import { lengthen, successorOf } from "./lengthen";
import { compIn, timeAround, timeInside } from "./within";

const TOLERANCE = 1e-6;

/**
 * A keyframe that was copied to a later part of a cut clip. The copy is `key` in `layer`, the original is `source` in
 * `from`.
 */
export interface CopiedKeyframe {
  layer: Layer;
  key: Keyframe;
  from: Layer;
  prop: string;
  source: Keyframe;
  /**
   * The later part of the cut clip. This is `layer` itself or, if `layer` lies in a nested composition, the clip that
   * shows this composition.
   */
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
  const movements = lists.map(({ list, ...of }) => ({ ...of, keys: list.filter((key) => keys.has(key)) }));
  return movements.filter(({ keys }) => keys.length);
}

/**
 * Converts a value of a movement, so that another layer can repeat the movement from its own place. `sourceRest` and
 * `targetRest` are the values that the original layer and the other layer have without the movement.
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
   * Start or end of the original movement in seconds. The copied values are shifted so that the layer that receives
   * them keeps its own value at the start or end of the copied movement.
   */
  keepAt: number;
  fps: number;
  /** If true, the copied values are not adapted to the layer that receives them: it gets exactly the same values. */
  fixed?: boolean;
  /**
   * Returns the value that a property would have without the ready-made motion, such as walking, that runs at time `t`.
   * Returns undefined if no such motion runs then. `keys`: the property's keyframes.
   */
  restOf?: ContinueOptions["restOf"];
}

/**
 * Copies the keyframes of a movement from one layer (`from`) to another (`layer`), `by` seconds later. Keyframes that
 * are already there are replaced. Unless `fixed` is set, all values are shifted, so that `layer` keeps its own value at
 * the start or end of the movement (`keepAt`).
 */
function copyOnto(
  layer: Layer,
  { layer: from, prop, keys }: MovedProperty,
  { by, keepAt, fps, fixed, restOf, ...span }: Span,
): Omit<CopiedKeyframe, "clip">[] {
  const half = 0.5 / util.fpsOf(fps);
  const sourceValue = Anim.valueRaw(from, prop, keepAt);
  const targetPose =
    restOf?.(Anim.sorted(layer, prop), keepAt + by) ?? Anim.valueRaw(layer, prop, keepAt + by);
  const targetValue = fixed ? sourceValue : targetPose;
  const copies = keys.map((key) => ({
    ...util.clone(key),
    id: newId("k"),
    v: adaptedValue(key.v, sourceValue, targetValue),
  }));
  moveKeys(withTimesBefore(copies), by, fps);
  const kept = (layer.keys[prop] ?? []).filter(
    ({ t }) => t < span.from + by - half || t > span.to + by + half,
  );
  layer.keys[prop] = [...kept, ...copies].sort((a, b) => a.t - b.t);
  return copies.map((key, i) => ({ layer, key, from, prop, source: keys[i]! }));
}

function deleteKeys(movements: readonly MovedProperty[], keys: ReadonlySet<Keyframe>): void {
  for (const { layer, prop } of movements)
    layer.keys[prop] = layer.keys[prop]!.filter((key) => !keys.has(key));
}

function spanOf(keys: ReadonlySet<Keyframe>): { from: number; to: number } {
  const times = Array.from(keys, ({ t }) => t);
  return { from: Math.min(...times), to: Math.max(...times) };
}

/** Options for copying a movement, such as walking, to the later parts of a cut clip. */
interface ContinueOptions {
  /**
   * New end of the movement in seconds, if the user is slowing the movement down. Otherwise the movement ends at its
   * last keyframe.
   */
  end?: number;
  /** Called for each later piece of the cut clip. Returns true if the movement must not be copied to this piece. */
  without?(clip: Layer): boolean;
  /**
   * Whether this property's keyframes are copied to the later parts of the clip without any change. Otherwise their
   * values are shifted, so that the movement begins at the value that the property has in each part.
   */
  fixed?(prop: string): boolean;
  /**
   * Returns the value that a property would have without the ready-made motion, such as walking, that runs at time `t`.
   * Returns undefined if no such motion runs then. `keys`: the property's keyframes.
   */
  restOf?(keys: readonly Keyframe[], t: number): PropValue | undefined;
}

/**
 * Copies movements to `clip`, a later part of a cut clip.
 *
 * Each part of the clip shows its own copy of the same nested composition. `layers` are the layers of the copy that
 * `clip` shows.
 */
function copyToLaterPart(
  clip: Layer,
  layers: readonly Layer[],
  movements: readonly MovedProperty[],
  spanOf: (prop: string) => Span,
): CopiedKeyframe[] {
  return movements.flatMap((movement) => {
    const counterparts = layers.filter((one) => isCounterpart(one, movement.layer));
    return counterparts.flatMap((layer) =>
      copyOnto(layer, movement, spanOf(movement.prop)).map((one) => ({ ...one, clip })),
    );
  });
}

/**
 * Continues a movement in the later parts of a cut clip. `host` is the part that shows the composition with the
 * keyframes `keys`. Each later part shows its own copy of this composition, so the keyframes are copied there too.
 * Returns the copies.
 */
export function continueMovement(
  host: Layer | null | undefined,
  keys: ReadonlySet<Keyframe>,
  { end, without, fixed, restOf }: ContinueOptions = {},
): CopiedKeyframe[] {
  const home = host && compIn(host);
  const outer = host && Project.getCompData(Project.compIdOf(host))?.comp;
  if (!home || !outer || !keys.size) return [];
  const { from, to } = spanOf(keys);
  const movements = movedProperties(home.layers, keys);
  const copies: CopiedKeyframe[] = [];
  for (let clip = successorOf(host); clip; clip = successorOf(clip)) {
    const clipStart = timeInside([host], clip.start);
    if (clipStart > (end ?? to) - TOLERANCE) break;
    const laterComp = compIn(clip);
    if (!laterComp || laterComp.comp === home.comp || without?.(clip)) continue;
    const { fps } = laterComp.comp;
    const by = util.exactTime(timeInside([clip], timeAround([host], from, outer.fps)) - from, fps);
    // Usually the layers keep their own values at the start of the copied movement. But if the movement ends before
    // `clip` begins, the picture in `clip` must not change, so they keep their values at its end.
    const span = { from, to, by, fps, restOf, keepAt: to <= clipStart ? to : from };
    copies.push(
      ...copyToLaterPart(clip, laterComp.layers, movements, (prop) => ({ ...span, fixed: fixed?.(prop) })),
    );
    if (end === undefined) lengthen(laterComp.comp.id, to + by, { host: clip });
  }
  // If the movement begins after the end of `host`, the first part of the cut clip, it is only visible in later parts.
  // So delete its keyframes in the first part.
  if (end === undefined && copies.length && from > timeInside([host], Project.layerEnd(host)) - TOLERANCE)
    deleteKeys(movements, keys);
  return copies;
}

/**
 * Called when the user slows down a motion, so that it lasts until `end`. `keys` are the motion's keyframes. If a
 * moved layer was cut, the motion may now reach later parts of this layer. Copies the keyframes to these parts, and
 * returns the copies.
 */
export function continueOnPieces(
  layers: readonly Layer[],
  keys: ReadonlySet<Keyframe>,
  end: number,
): CopiedKeyframe[] {
  const { to } = spanOf(keys);
  const copies: CopiedKeyframe[] = [];
  for (const movement of movedProperties(layers, keys)) {
    for (
      let clip = successorOf(movement.layer);
      clip && clip.start < end - TOLERANCE;
      clip = successorOf(clip)
    ) {
      // Stop at the first piece that already contains some of the motion's keyframes (`keys`): neither this piece nor
      // the later ones need copies of the keyframes before it.
      if (clip.keys[movement.prop]?.some((key) => keys.has(key))) break;
      if (clip.start < to - TOLERANCE) continue;
      const fps = util.fpsOf(Project.getCompData(Project.compIdOf(clip))?.comp.fps);
      const span = { ...spanOf(new Set(movement.keys)), by: 0, keepAt: to, fps };
      copies.push(...copyOnto(clip, movement, span).map((one) => ({ ...one, clip })));
    }
  }
  return copies;
}
