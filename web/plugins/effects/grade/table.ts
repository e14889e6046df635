/*
 * Describes the label, range and step of the colour parameters, and derives the list of their ids
 * from the same table.
 */
import type { GradeParam } from "../grade-api";
import type { GradeId } from "./formula";

function param(
  label: string,
  [min, max]: [number, number],
  note = "",
  more: Partial<GradeParam> = {},
): GradeParam {
  // `more` is spread last to override the defaults: exposure gets a step of 0.05 instead of 1.
  return { label, min, max, step: 1, decimals: 0, def: 0, hint: label + note, ...more };
}

const PERCENT: [number, number] = [-100, 100];

/** The parameters of the colour correction, in the order of the properties panel. */
export const PROPS: Record<GradeId, GradeParam> = {
  brightness: param("Độ sáng", PERCENT),
  contrast: param("Tương phản", PERCENT),
  exposure: param("Phơi sáng", [-4, 4], " EV", { step: 0.05, decimals: 2 }),
  saturation: param("Bão hòa", PERCENT),
  hue: param("Đổi tông", [-180, 180], "", { suffix: "°" }),
  temperature: param("Nhiệt độ màu", PERCENT, " (− lạnh / + ấm)"),
  tint: param("Tint", PERCENT, " (− magenta / + lục)"),
};

/**
 * Object keys keep their order of insertion, so reordering `PROPS` also reorders this list.
 */
export const NAMES = Object.keys(PROPS) as GradeId[];
