import { App } from "../../core/app";
import type { ToolEvent } from "../../core/defs";
import { Brush, type StrokeMods } from "./api";
import { clamp } from "./engine/params";

export type Phase = "press" | "move" | "release";

/** What a pen counts as before it has reported any force. */
const LIGHT = 0.15;
/** A pen leans this much in every hand; from here on it is tilted, and lies flat that much further. */
const LEANING = 15;
const FLAT = 50;
/** With the Shift key of the screen a tap means a line and a drag a smooth stroke: pixels of the stage between them. */
const TAP = 6;

const isPen = ({ raw }: ToolEvent) => (raw as PointerEvent).pointerType === "pen";

/** Reads the keys and the pen of one stroke. */
export class PenReader {
  /** The last size factor; null before the first reading. */
  pressure: number | null = null;
  #even: number | null = null;
  #tap: { sx: number; sy: number; dragged: boolean } | null = null;

  /** Pens report no force at the first touch, in gaps, and a wrong one when they lift: the last reading stands. */
  #force({ pressure }: ToolEvent, phase: Phase): number {
    if (phase === "release" || !(pressure > 0) || !Number.isFinite(pressure)) {
      return this.pressure ?? Brush.mapPressure(LIGHT);
    }
    const k = 1 - (0.85 * clamp(Brush.pressureCfg.smooth, 0, 100)) / 100;
    this.#even = this.#even === null ? pressure : this.#even + (pressure - this.#even) * k;
    this.pressure = Brush.mapPressure(this.#even);
    return this.pressure;
  }

  /** The Shift key of the screen alone; true while the press is still a tap. */
  #tapping({ sx, sy }: ToolEvent, phase: Phase): boolean {
    if (phase === "press" || !this.#tap) this.#tap = { sx, sy, dragged: false };
    if (Math.hypot(sx - this.#tap.sx, sy - this.#tap.sy) > TAP) this.#tap.dragged = true;
    return !this.#tap.dragged;
  }

  read(event: ToolEvent, phase: Phase): StrokeMods {
    const pen = isPen(event);
    const mods: StrokeMods = { ctrl: event.ctrl, shift: event.shift, pressure: 1 };
    if (pen && Brush.usePressure) mods.pressure = this.#force(event, phase);
    if (pen && phase === "release") mods.penUp = true;
    const { tiltX, tiltY } = event;
    if (pen && Brush.useTilt && (tiltX || tiltY)) {
      mods.tilt = clamp((Math.hypot(tiltX, tiltY) - LEANING) / FLAT, 0, 1);
      mods.az = Math.atan2(tiltY, tiltX);
    }
    const keys = App.Touch?.on ? App.Touch.mods : undefined;
    if (!keys?.shift) return mods;
    if (keys.ctrl) return Object.assign(mods, { ctrl: true, shift: true });
    const tap = this.#tapping(event, phase);
    return Object.assign(mods, { ctrl: tap, shift: !tap });
  }
}
