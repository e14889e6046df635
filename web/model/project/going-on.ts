import type { Keyframe, Layer, PropValue } from "../../core/records";
import { util } from "../../core/util";
import { Anim } from "../anim/api";
import { heldKeys, moveKeys } from "../anim/moving";
import { isCounterpart } from "../pieces";
import { newId } from "../refs";
import { Project } from "./api";
import { lengthen, successorOf } from "./lengthen";
import { compIn, timeAround, timeInside } from "./within";

const NEAR = 1e-6;

/** A keyframe that has come onto a layer behind a cut, and the one that it was made from. */
export interface Continued {
  layer: Layer;
  key: Keyframe;
  from: Layer;
  prop: string;
  source: Keyframe;
  /** The clip that took over: the layer itself, or what shows it. */
  clip: Layer;
}

/** The keyframes of one property that belong to a movement. */
interface Part {
  layer: Layer;
  prop: string;
  keys: Keyframe[];
}

function partsOf(layers: readonly Layer[], keys: ReadonlySet<Keyframe>): Part[] {
  const lists = layers.flatMap((layer) =>
    Object.entries(layer.keys).map(([prop, list]) => ({ layer, prop, list })),
  );
  const parts = lists.map(({ list, ...of }) => ({ ...of, keys: list.filter((key) => keys.has(key)) }));
  return parts.filter(({ keys }) => keys.length);
}

/** The same distance from another pose. */
function fromPose(value: PropValue, pose: PropValue | undefined, other: PropValue | undefined): PropValue {
  if (typeof value === "number") return value + (Number(other ?? 0) - Number(pose ?? 0));
  if (!Array.isArray(pose) || !Array.isArray(other) || other.length !== value.length)
    return Anim._copy(value);
  return value.map((one, i) => one + other[i]! - pose[i]!);
}

interface Span {
  from: number;
  to: number;
  /** How much later the same moment comes there. */
  by: number;
  /** When the difference between how both layers stand counts, in the time of the movement. */
  rest: number;
  fps: number;
  /** No difference counts: the values stand for themselves. */
  fixed?: boolean;
  restOf?: GoOnOptions["restOf"];
}

/** Writes the movement onto another layer, over whatever this did meanwhile. */
function copyOnto(
  layer: Layer,
  { layer: from, prop, keys }: Part,
  { by, rest, fps, fixed, restOf, ...span }: Span,
): Omit<Continued, "clip">[] {
  const half = 0.5 / util.fpsOf(fps);
  const pose = Anim.valueRaw(from, prop, rest);
  const stands = restOf?.(Anim.sorted(layer, prop), rest + by) ?? Anim.valueRaw(layer, prop, rest + by);
  const other = fixed ? pose : stands;
  const copies = keys.map((key) => ({ ...util.clone(key), id: newId("k"), v: fromPose(key.v, pose, other) }));
  moveKeys(heldKeys(copies), by, fps);
  const kept = (layer.keys[prop] ?? []).filter(
    ({ t }) => t < span.from + by - half || t > span.to + by + half,
  );
  layer.keys[prop] = [...kept, ...copies].sort((a, b) => a.t - b.t);
  return copies.map((key, i) => ({ layer, key, from, prop, source: keys[i]! }));
}

function drop(parts: readonly Part[], keys: ReadonlySet<Keyframe>): void {
  for (const { layer, prop } of parts) layer.keys[prop] = layer.keys[prop]!.filter((key) => !keys.has(key));
}

function spanOf(keys: ReadonlySet<Keyframe>): { from: number; to: number } {
  const times = Array.from(keys, ({ t }) => t);
  return { from: Math.min(...times), to: Math.max(...times) };
}

interface GoOnOptions {
  /** Until when the movement will last, if not until its last keyframe: then the caller makes room for it. */
  end?: number;
  /** Clips that are left as they are. */
  without?(clip: Layer): boolean;
  /** Properties that take the very values, however the layer there stands. */
  fixed?(prop: string): boolean;
  /** What a layer comes back to that is on its way at a time; undefined where it rests. */
  restOf?(keys: readonly Keyframe[], t: number): PropValue | undefined;
}

/** Onto all that play the same parts in what the clip shows. */
function copyBehind(
  clip: Layer,
  layers: readonly Layer[],
  parts: readonly Part[],
  spanOf: (prop: string) => Span,
): Continued[] {
  return parts.flatMap((part) => {
    const same = layers.filter((one) => isCounterpart(one, part.layer));
    return same.flatMap((layer) => copyOnto(layer, part, spanOf(part.prop)).map((one) => ({ ...one, clip })));
  });
}

/**
 * A movement in the composition that a clip shows goes on where other clips take over from that one: it is seen as if it
 * had been made before the clip was cut. One that begins there stands there alone. Answers the keyframes that have come
 * there.
 */
export function goOn(
  host: Layer | null | undefined,
  keys: ReadonlySet<Keyframe>,
  { end, without, fixed, restOf }: GoOnOptions = {},
): Continued[] {
  const home = host && compIn(host);
  const outer = host && Project.getCompData(Project.compIdOf(host))?.comp;
  if (!home || !outer || !keys.size) return [];
  const { from, to } = spanOf(keys);
  const parts = partsOf(home.layers, keys);
  const made: Continued[] = [];
  for (let clip = successorOf(host); clip; clip = successorOf(clip)) {
    const begins = timeInside([host], clip.start);
    if (begins > (end ?? to) - NEAR) break;
    const there = compIn(clip);
    if (!there || there.comp === home.comp || without?.(clip)) continue;
    const { fps } = there.comp;
    const by = util.exactTime(timeInside([clip], timeAround([host], from, outer.fps)) - from, fps);
    // What was over before the clip begins must not change how that looks.
    const span = { from, to, by, fps, restOf, rest: to <= begins ? to : from };
    made.push(...copyBehind(clip, there.layers, parts, (prop) => ({ ...span, fixed: fixed?.(prop) })));
    if (end === undefined) lengthen(there.comp.id, to + by, { host: clip });
  }
  // Nothing of it is seen through the clip itself.
  if (end === undefined && made.length && from > timeInside([host], Project.layerEnd(host)) - NEAR)
    drop(parts, keys);
  return made;
}

/** The same for layers that were cut themselves, each with those of the keyframes that it carries. */
export function goOnBeside(layers: readonly Layer[], keys: ReadonlySet<Keyframe>, end: number): Continued[] {
  const { to } = spanOf(keys);
  const made: Continued[] = [];
  for (const part of partsOf(layers, keys)) {
    for (let clip = successorOf(part.layer); clip && clip.start < end - NEAR; clip = successorOf(clip)) {
      // From there the movement goes on by itself.
      if (clip.keys[part.prop]?.some((key) => keys.has(key))) break;
      if (clip.start < to - NEAR) continue;
      const fps = util.fpsOf(Project.getCompData(Project.compIdOf(clip))?.comp.fps);
      const span = { ...spanOf(new Set(part.keys)), by: 0, rest: to, fps };
      made.push(...copyOnto(clip, part, span).map((one) => ({ ...one, clip })));
    }
  }
  return made;
}
