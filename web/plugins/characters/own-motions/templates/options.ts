import type { ArmSide, Facing } from "../../auto-rig-api";
import type { TemplateOptions } from "../../own-motions-api";

const FACING_KEY = "svl_motion_facing_v1";
const ARM_KEY = "svl_motion_arm_v1";

/**
 * Returns a stored setting as plain text, such as `left`; null if it can't be read. These settings aren't stored as
 * JSON.
 */
function readSetting(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

function remember(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // Without storage, the setting lasts until the page closes.
  }
}

export const armOf = (value: unknown): ArmSide | "auto" => (value === "L" || value === "R" ? value : "auto");
export const facingOf = (value: unknown): Facing => (value === "left" ? "left" : "right");

/** Current settings with which motion templates are applied. */
export const presetOpts = {
  loops: 1,
  speed: 1,
  amp: 100,
  facing: facingOf(readSetting(FACING_KEY)),
  arm: armOf(readSetting(ARM_KEY)),
};

export function chooseFacing(value: string): void {
  presetOpts.facing = facingOf(value);
  remember(FACING_KEY, presetOpts.facing);
}

export function chooseArm(value: string): void {
  presetOpts.arm = armOf(value);
  remember(ARM_KEY, presetOpts.arm);
}

/** Fills missing options with the current settings. */
export const withDefaults = (given: TemplateOptions = {}) => ({
  loops: Math.max(1, Math.round(given.loops || presetOpts.loops) || 1),
  speed: Math.max(0.05, given.speed || presetOpts.speed),
  amp: given.amp ?? presetOpts.amp,
  facing: given.facing ?? presetOpts.facing,
  arm: ["L", "R", "auto"].includes(given.arm ?? "") ? armOf(given.arm) : presetOpts.arm,
  t0: given.t0,
});
