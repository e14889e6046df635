import { App } from "../../../../core/app";
import { util } from "../../../../core/util";
import { timeInside } from "../../../../model/project/within";
import type { CharHandle, MotionDef, MotionOptions } from "../../auto-rig-api";

/**
 * Factors for the motions of characters with a large head, compared with adults: larger movements and shorter cycles.
 */
const CHIBI = { amplitude: 1.4, bob: 1.8, period: 0.85 };

/**
 * Returns how many times larger a movement must be for this character than for an adult. `kind` tells what moves, for
 * example "posY" for movements up and down.
 */
export const sizeOf = ({ skeleton }: CharHandle, kind: string): number =>
  skeleton !== "chibi" ? 1 : kind === "posY" ? CHIBI.bob : CHIBI.amplitude;

const DEFAULT_HEIGHT_PX = 400;
const DEFAULT_DURATION_S = 4;
const MIN_SPEED = 0.05;

/** Timing and strength of a motion. Times are seconds in the character's composition. */
export interface Course {
  t0: number;
  t1: number;
  /** Seconds in which an arm is raised, if the motion holds it up. */
  ramp: number;
  /** Seconds from the rest pose to the first cycle, and from the last cycle back to the rest pose. */
  intro: number;
  outro: number;
  /** How often the movement is repeated. */
  cycles: number;
  /** Duration in seconds of one repetition of the movement, such as two steps of a walk. */
  cycle: number;
  /** Factor for the size of all movements. */
  amplitude: number;
  /** Additional factor for the size of vertical movements. */
  bob: number;
  height: number;
  /** Half a frame in seconds. Times that differ by less count as equal. */
  halfFrame: number;
}

const isGiven = (value: unknown): boolean => value !== undefined && value !== null && value !== "";

/**
 * Returns the playhead's time in the character's composition, at least 0. `cl` is the layer that shows this
 * composition. It is null if the composition itself is open in the editor.
 */
const playheadIn = ({ cl }: CharHandle): number =>
  Math.max(0, cl ? timeInside([cl], App.state.time) : App.state.time);

/**
 * Returns how many seconds the character takes to return to the pose at rest after a motion. Usually, this takes as
 * long as the way from the pose at rest into the motion (`ramp`). In a short motion it is faster, so that time is left
 * for the motion itself.
 */
function outroSeconds(ramp: number, speed: number, duration: number): number {
  const defaultSeconds = Math.min(0.28 / speed, Math.max(0.2 / speed, Math.min(0.3, 0.2 * duration)));
  const outro = Math.min(ramp || defaultSeconds, Math.max(0.05, 0.35 * duration));
  return ramp + outro >= duration - 0.04 ? Math.max(0.04, duration - ramp - 0.04) : outro;
}

export function courseOf(character: CharHandle, def: MotionDef, options: MotionOptions, fps: number): Course {
  // Small figures with large heads ("chibi") move faster, but not in motions that the user has recorded
  // (`options.def`).
  const isFaster = character.skeleton === "chibi" && !options.def;
  const speed = Math.max(MIN_SPEED, Number(options.speed) || 1);
  const period = (def.period * (isFaster ? CHIBI.period : 1)) / speed;
  const ramp = (def.ramp ?? 0) / speed;
  const loops = isGiven(options.loops) ? Math.max(1, Math.round(Number(options.loops)) || 1) : 0;
  const least = ramp > 0 ? 2 * ramp + period : 0.2;
  const wanted = isGiven(options.duration) ? Number(options.duration) || 0 : undefined;
  const duration =
    wanted === undefined && loops ? 2 * ramp + loops * period : Math.max(least, wanted ?? DEFAULT_DURATION_S);
  const cycles =
    wanted === undefined && loops ? loops : Math.max(1, Math.round((duration - 2 * ramp) / period));

  const closed = options.closed || def.closed;
  const intro = closed ? 0 : ramp;
  const outro = closed ? 0 : outroSeconds(ramp, speed, duration);
  const t0 = util.snapTime(options.t0 ?? playheadIn(character), fps);
  const amplitude = sizeOf(character, "rotation");
  return {
    t0,
    t1: t0 + duration,
    ramp,
    intro,
    outro,
    cycles,
    cycle: Math.max(0.04, duration - intro - outro) / cycles,
    amplitude: ((isGiven(options.amp) ? Number(options.amp) || 0 : 100) / 100) * amplitude,
    bob: sizeOf(character, "posY") / amplitude,
    height: character.root.rig?.height || DEFAULT_HEIGHT_PX,
    halfFrame: 0.5 / fps,
  };
}
