import { App } from "../../core/app";
import type { ToolEvent } from "../../core/defs";
import { Brush, type StrokeMods } from "./api";
import { clamp } from "./engine/params";

export type Phase = "press" | "move" | "release";

/** Pressure (0 to 1) that is assumed until the pen reports one. */
const FIRST_PRESSURE = 0.15;
/**
 * Tilt in degrees below which the pen counts as upright, because people always hold a pen slightly tilted. The pen
 * counts as lying flat `FLAT_TILT_DEGREES` degrees beyond this angle.
 */
const NATURAL_TILT_DEGREES = 15;
const FLAT_TILT_DEGREES = 50;
/**
 * Longest movement of a tap, in pixels of the viewer. While the on-screen Shift key is on, a tap draws a straight
 * line, and a longer movement a smoothed stroke.
 */
const MAX_TAP_PX = 6;

const isPen = ({ raw }: ToolEvent) => (raw as PointerEvent).pointerType === "pen";

/** Reads the pressed keys and the pen's values during one stroke. */
export class PenReader {
  /** Size factor from the pen's last known pressure; null before the first value. */
  pressure: number | null = null;
  #smoothedPressure: number | null = null;
  #tap: { sx: number; sy: number; dragged: boolean } | null = null;

  /**
   * Returns the size factor for the pen's pressure. Pens report a wrong pressure when they are lifted, and sometimes
   * none, for example at the first contact. In these cases the last factor is kept.
   */
  #sizeFactor({ pressure }: ToolEvent, phase: Phase): number {
    if (phase === "release" || !(pressure > 0) || !Number.isFinite(pressure)) {
      return this.pressure ?? Brush.mapPressure(FIRST_PRESSURE);
    }
    const followShare = 1 - (0.85 * clamp(Brush.pressureCfg.smooth, 0, 100)) / 100;
    this.#smoothedPressure =
      this.#smoothedPressure === null
        ? pressure
        : this.#smoothedPressure + (pressure - this.#smoothedPressure) * followShare;
    this.pressure = Brush.mapPressure(this.#smoothedPressure);
    return this.pressure;
  }

  /**
   * While the on-screen Shift key is on, a tap draws a straight line and a drag draws a smoothed stroke. Returns true
   * as long as the press still counts as a tap.
   */
  #tapping({ sx, sy }: ToolEvent, phase: Phase): boolean {
    if (phase === "press" || !this.#tap) this.#tap = { sx, sy, dragged: false };
    if (Math.hypot(sx - this.#tap.sx, sy - this.#tap.sy) > MAX_TAP_PX) this.#tap.dragged = true;
    return !this.#tap.dragged;
  }

  read(event: ToolEvent, phase: Phase): StrokeMods {
    const pen = isPen(event);
    const mods: StrokeMods = { ctrl: event.ctrl, shift: event.shift, pressure: 1 };
    if (pen && Brush.usePressure) mods.pressure = this.#sizeFactor(event, phase);
    if (pen && phase === "release") mods.penUp = true;
    const { tiltX, tiltY } = event;
    if (pen && Brush.useTilt && (tiltX || tiltY)) {
      mods.tilt = clamp((Math.hypot(tiltX, tiltY) - NATURAL_TILT_DEGREES) / FLAT_TILT_DEGREES, 0, 1);
      mods.az = Math.atan2(tiltY, tiltX);
    }
    const keys = App.Touch?.on ? App.Touch.mods : undefined;
    if (!keys?.shift) return mods;
    if (keys.ctrl) return Object.assign(mods, { ctrl: true, shift: true });
    const tap = this.#tapping(event, phase);
    return Object.assign(mods, { ctrl: tap, shift: !tap });
  }
}
