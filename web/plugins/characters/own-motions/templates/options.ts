import type { ArmSide, Facing } from "../../auto-rig-api";
import type { TemplateOptions } from "../../own-motions-api";

const FACING = "svl_motion_facing_v1";
const ARM = "svl_motion_arm_v1";

/** Two plain words, written without quotation marks by older versions too. */
function recall(key: string): string | null {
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
    // The choice then lasts as long as the page.
  }
}

export const armOf = (value: unknown): ArmSide | "auto" => (value === "L" || value === "R" ? value : "auto");
export const facingOf = (value: unknown): Facing => (value === "left" ? "left" : "right");

/** How templates are applied, for as long as the page lives. */
export const presetOpts = {
  loops: 1,
  speed: 1,
  amp: 100,
  facing: facingOf(recall(FACING)),
  arm: armOf(recall(ARM)),
};

export function chooseFacing(value: string): void {
  presetOpts.facing = facingOf(value);
  remember(FACING, presetOpts.facing);
}

export function chooseArm(value: string): void {
  presetOpts.arm = armOf(value);
  remember(ARM, presetOpts.arm);
}

/** What was left out is as the box says. */
export const filled = (given: TemplateOptions = {}) => ({
  loops: Math.max(1, Math.round(given.loops || presetOpts.loops) || 1),
  speed: Math.max(0.05, given.speed || presetOpts.speed),
  amp: given.amp ?? presetOpts.amp,
  facing: given.facing ?? presetOpts.facing,
  arm: ["L", "R", "auto"].includes(given.arm ?? "") ? armOf(given.arm) : presetOpts.arm,
  t0: given.t0,
});
