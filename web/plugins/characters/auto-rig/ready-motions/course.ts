import { App } from "../../../../core/app";
import { util } from "../../../../core/util";
import { timeInside } from "../../../../model/project/within";
import type { CharHandle, MotionDef, MotionOptions } from "../../auto-rig-api";

/** A large head on a small body moves more, and faster. */
const CHIBI = { amplitude: 1.4, bob: 1.8, period: 0.85 };
const HEIGHT = 400;
const USUAL = 4;
const LEAST_SPEED = 0.05;

/** When a motion begins, cycles and ends, and how far it reaches. */
export interface Course {
  t0: number;
  t1: number;
  /** Lifting in and lowering out; 0 where the motion itself begins and ends at rest. */
  ramp: number;
  intro: number;
  outro: number;
  cycles: number;
  /** Seconds of each cycle. */
  cycle: number;
  amplitude: number;
  /** How much more the figure bobs than it swings. */
  bob: number;
  height: number;
  /** Half a frame: nearer instants are the same. */
  near: number;
}

const given = (value: unknown): boolean => value !== undefined && value !== null && value !== "";

/** The playhead in the character's composition, never before its beginning. */
const playheadIn = ({ cl }: CharHandle): number =>
  Math.max(0, cl ? timeInside([cl], App.state.time) : App.state.time);

/** How long the figure takes to come back to rest. */
function lowering(ramp: number, speed: number, duration: number): number {
  const free = Math.min(0.28 / speed, Math.max(0.2 / speed, Math.min(0.3, 0.2 * duration)));
  const outro = Math.min(ramp || free, Math.max(0.05, 0.35 * duration));
  return ramp + outro >= duration - 0.04 ? Math.max(0.04, duration - ramp - 0.04) : outro;
}

export function courseOf(character: CharHandle, def: MotionDef, options: MotionOptions, fps: number): Course {
  const chibi = character.skeleton === "chibi";
  const speed = Math.max(LEAST_SPEED, Number(options.speed) || 1);
  const period = (def.period * (chibi ? CHIBI.period : 1)) / speed;
  const ramp = (def.ramp ?? 0) / speed;
  const loops = given(options.loops) ? Math.max(1, Math.round(Number(options.loops)) || 1) : 0;
  const least = ramp > 0 ? 2 * ramp + period : 0.2;
  const wanted = given(options.duration) ? Number(options.duration) || 0 : undefined;
  const duration =
    wanted === undefined && loops ? 2 * ramp + loops * period : Math.max(least, wanted ?? USUAL);
  const cycles =
    wanted === undefined && loops ? loops : Math.max(1, Math.round((duration - 2 * ramp) / period));

  const closed = options.closed || def.closed;
  const intro = closed ? 0 : ramp;
  const outro = closed ? 0 : lowering(ramp, speed, duration);
  const t0 = util.snapTime(options.t0 ?? playheadIn(character), fps);
  return {
    t0,
    t1: t0 + duration,
    ramp,
    intro,
    outro,
    cycles,
    cycle: Math.max(0.04, duration - intro - outro) / cycles,
    amplitude: ((given(options.amp) ? Number(options.amp) || 0 : 100) / 100) * (chibi ? CHIBI.amplitude : 1),
    bob: chibi ? CHIBI.bob / CHIBI.amplitude : 1,
    height: character.root.rig?.height || HEIGHT,
    near: 0.5 / fps,
  };
}
