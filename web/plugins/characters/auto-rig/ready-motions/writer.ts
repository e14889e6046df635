import { App } from "../../../../core/app";
import type { Keyframe, Layer, PropValue } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Anim } from "../../../../model/anim/api";
import { valueOnFrame } from "../../../../model/anim/moving";
import type { ArmSide, CharHandle, CharPart, Facing, MotionKey, MotionTrack } from "../../auto-rig-api";
import type { Course } from "./course";
import { type Flip, flipWithin, sides } from "./sides";

const PROPS: Record<string, string> = { posX: "pos", posY: "pos", scaleY: "scale" };

/**
 * Tells how a motion must be adapted to a character: in which direction the character looks, and which arm makes the
 * gesture.
 */
export interface Stance {
  /** Direction in which the character looks. */
  facing: Facing;
  /** Direction in which the character looked when the motion was recorded. Ready-made motions have none. */
  recordedFacing?: Facing;
  /** The arm that makes the gesture. If absent, left and right stay as in the motion's definition. */
  arm?: ArmSide;
  /** The arm that makes the gesture in the motion's definition. */
  recordedArm: ArmSide;
  /** Whether the character is seen from the side. */
  isSeenFromSide: boolean;
}

const isKey = (pair: unknown): pair is MotionKey =>
  Array.isArray(pair) && pair.length >= 2 && pair.slice(0, 2).every(Number.isFinite);

/**
 * Whether a value from a motion file is a valid track: a body part, a kind of movement, and the keyframes. Tracks of
 * the kind "outHold" hold an arm up and have an angle instead of keyframes.
 */
export const isTrack = (track: unknown): track is MotionTrack => {
  if (!Array.isArray(track) || typeof track[0] !== "string" || typeof track[1] !== "string") return false;
  return track[1] === "outHold"
    ? Number.isFinite(track[2])
    : Array.isArray(track[2]) && track[2].every(isKey);
};

const pair = (value: PropValue): [number, number] =>
  Array.isArray(value) ? [value[0] ?? 0, value[1] ?? 0] : [0, 0];

/**
 * Returns the value that a property would have at the time `t` without the motion, such as walking, that moves it then.
 * Returns undefined if no motion moves the property at this time.
 *
 * Keyframes of a motion contain the motion's id (`mb`) and the difference from the value without the motion (`md`).
 */
export function restOf(keys: readonly Keyframe[], t: number): PropValue | undefined {
  const next = keys.findIndex((key) => key.t > t);
  const block = keys[next]?.mb;
  if (!block || keys[next - 1]?.mb !== block) return undefined;
  const isRest = ({ mb, md }: Keyframe) =>
    mb === block && md !== undefined && [md].flat().every((distance) => Math.abs(distance) < 1e-6);
  return keys.find(isRest)?.v;
}

/** Writes the keyframes of a motion to a character's body parts. */
export class MotionWriter {
  count = 0;
  /** Values at rest, by body part and property. They are read before old keyframes are deleted. */
  readonly #bases = new Map<string, PropValue>();
  readonly written = new Set<Keyframe>();
  /** Keyframes of arms that are held up. These arms don't rise higher if the user makes the motion stronger. */
  readonly held = new Set<Keyframe>();

  constructor(
    readonly character: CharHandle,
    readonly course: Course,
    readonly stance: Stance,
  ) {}

  get properties(): number {
    return this.#bases.size;
  }

  write([name, kind, keys]: MotionTrack): void {
    const { arm, recordedArm } = this.stance;
    const part = sides.mapArmPart(sides.aliasPart(name), arm, recordedArm);
    const { parts } = this.character;
    // Body part names in motion files may equal built-in object members, such as "constructor".
    const target = Object.hasOwn(parts, part) ? parts[part] : undefined;
    if (!target) return;
    const prop = (Object.hasOwn(PROPS, kind) && PROPS[kind]) || "rotation";
    const base = this.#baseOf(target, part, prop);
    const set = (t: number, value: PropValue) => this.#set(target, prop, kind, t, value);
    const flip = flipWithin(this.character, target, this.course.t0);
    if (typeof keys === "number") this.#hold(set, Number(base), keys * this.#outward(part) * flip.turn);
    else this.#cycle(set, base, keys, (d) => this.#valueAt(d, base, kind, part, flip));
    this.#easeOut(target, prop);
  }

  #baseOf(target: CharPart, part: string, prop: string): PropValue {
    const id = `${part} ${prop}`;
    const known = this.#bases.get(id);
    if (known !== undefined) return known;
    const { t0, t1, halfFrame } = this.course;
    const layer = target as unknown as Layer;
    const list = Anim.sorted(layer, prop);
    const staticValue = target[prop as "pos" | "scale" | "rotation"];
    // At `t0`, the character may be in the middle of another motion, such as a step. The new motion must not return
    // to the value of this moment, or the character would stay in the middle of the step.
    const valueAtRest = Anim._copy(
      list.length ? (restOf(list, t0) ?? Anim.valueRaw(layer, prop, t0)!) : staticValue,
    );
    if (list.length) target.keys[prop] = list.filter(({ t }) => t < t0 - halfFrame || t > t1 + halfFrame);
    this.#bases.set(id, valueAtRest);
    return valueAtRest;
  }

  /**
   * Sets a keyframe of the motion. A position has two coordinates, which are written one after the other ("posX" and
   * "posY"). If this motion has already written the other coordinate at the time `t`, its value is kept.
   */
  #set(target: CharPart, prop: string, kind: string, t: number, value: PropValue): void {
    const layer = target as unknown as Layer;
    const existingKey = Anim.keyAt(layer, prop, t, this.course.halfFrame);
    let next = value;
    if (prop === "pos" && existingKey && this.written.has(existingKey)) {
      const [x, y] = pair(existingKey.v);
      next = kind === "posX" ? [pair(value)[0], y] : [x, pair(value)[1]];
    }
    const key = Anim.setKey(layer, prop, t, next);
    // An overwritten keyframe may have belonged to an older motion. Its fields `mb`, `md` and `mo` contain data of that
    // motion, so they are deleted.
    if (!this.written.has(key)) for (const field of ["mb", "md", "mo"] as const) delete key[field];
    this.written.add(key);
    this.count++;
    // Motions of the kind "outHold" hold an arm up. The arm must not rise higher if the user makes the motion stronger.
    if (kind === "outHold") this.held.add(key);
    App.MotionStrength?.collect(target, prop, key, this.held.has(key));
  }

  /** Writes the keyframes of a joint that is turned by `angle`, held there, and turned back at the end. */
  #hold(set: (t: number, value: number) => void, base: number, angle: number): void {
    const { t0, t1, ramp, outro, amplitude } = this.course;
    const lower = outro || ramp;
    const raised = base + angle * Math.min(1, amplitude);
    set(t0, base);
    if (ramp > 0) set(t0 + ramp, raised);
    if (lower > 0) set(t1 - lower, raised);
    set(t1, base);
  }

  #cycle(
    set: (t: number, value: PropValue) => void,
    base: PropValue,
    keys: readonly MotionKey[],
    valueAt: (d: number) => PropValue,
  ): void {
    const { t0, t1, intro, cycle, cycles, halfFrame } = this.course;
    const atRest = (t: number) => Math.abs(t - t1) <= halfFrame || (!intro && Math.abs(t - t0) <= halfFrame);
    const list = keys.map(([t, v]) => ({ t, v }) as Keyframe);
    set(t0, base);
    for (let c = 0; c < cycles; c++) {
      const begin = t0 + intro + c * cycle;
      for (const [i, [u]] of keys.entries()) {
        const t = begin + u * cycle;
        if (atRest(t)) continue;
        const place = (util.snapTime(t) - begin) / cycle;
        set(t, valueAt(Number(valueOnFrame(list, i, place, (2 * halfFrame) / cycle))));
      }
    }
    set(t1, base);
  }

  /** Makes the character slow down before it reaches the rest pose at the end of the motion. */
  #easeOut(target: CharPart, prop: string): void {
    const { t1, halfFrame } = this.course;
    const last = target.keys[prop]?.findLast(({ t }) => t < t1 - halfFrame);
    if (last) Anim.setInterp(last, "easeOut");
  }

  /**
   * Returns the sign of a rotation away from the body. A gesture of one arm is mirrored for the other arm, which
   * would otherwise reach across the face.
   *
   * If the character is seen from the side, the gesture goes in the direction in which the character looks.
   */
  #outward(part: string): number {
    const { arm, isSeenFromSide, facing } = this.stance;
    if (arm && isSeenFromSide) return sides.faceSign(part, facing);
    return part.endsWith("_L") ? -1 : 1;
  }

  /**
   * Returns −1 if a recorded movement must be mirrored, because the character looks in another direction than the
   * recorded one, or makes the gesture with the other arm. Else returns 1. "fw" is a movement forward.
   */
  #mirror(kind: string, part: string): number {
    const { facing, recordedFacing, arm, recordedArm, isSeenFromSide } = this.stance;
    if (!recordedFacing) return 1;
    if (kind === "rotation" && arm && arm !== recordedArm && !isSeenFromSide && /_[LR]$/.test(part))
      return -1;
    if (kind === "posX") return facing === recordedFacing ? 1 : -1;
    if (kind !== "rotation" && kind !== "fw") return 1;
    return sides.faceSign(part, facing) * sides.faceSign(part, recordedFacing);
  }

  #valueAt(deviation: number, base: PropValue, kind: string, part: string, flip: Flip): PropValue {
    const { amplitude, height, bob } = this.course;
    const { facing, recordedFacing } = this.stance;
    const d = deviation * this.#mirror(kind, part) * amplitude;
    const [x, y] = pair(base);
    if (kind === "posY") return [x, y + d * height * bob];
    if (kind === "posX")
      return [x + d * height * (recordedFacing || facing === "right" ? 1 : -1) * flip.x, y];
    if (kind === "scaleY") return [x, y * (1 + d)];
    const rest = Number(base);
    const turn = d * flip.turn;
    if (kind === "out") return rest + turn * this.#outward(part);
    const forward =
      kind === "fw" || (kind === "rotation" && !recordedFacing && sides.UP_PARTS.includes(part));
    return rest + turn * (forward ? sides.faceSign(part, facing) : 1);
  }
}
