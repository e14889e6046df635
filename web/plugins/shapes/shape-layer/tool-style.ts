/*
 * Holds the look for new shapes, restores it from local storage and writes it onto layers. Values
 * pass through normStyle both on loading and on change, so the module variable is complete and
 * within its limits.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { stored } from "../../../core/stored";
import { util } from "../../../core/util";
import { Shape, type ShapeApi, type ShapeToolStyle } from "../shape-layer-api";

const KEY = "svl.shapeStyle";
const HEX = /^#[0-9a-f]{6}$/i;
const [THINNEST, WIDEST] = [0.5, 500];

const DEFAULTS: Readonly<ShapeToolStyle> = {
  fillOn: true,
  fill: "#4f8cff",
  strokeOn: true,
  stroke: "#ffffff",
  width: 6,
};

/** Returns a complete and valid style for new shapes. Invalid fields get their default values. */
export function normStyle(given: unknown): ShapeToolStyle {
  const { fillOn, fill, strokeOn, stroke, width }: ShapeToolStyle = {
    ...DEFAULTS,
    ...(given as Partial<ShapeToolStyle>),
  };
  const color = (value: string, fallback: string) =>
    HEX.test(String(value)) ? String(value).toLowerCase() : fallback;
  // Zero and NaN are falsy and become 6. Otherwise 2.36 becomes 23.6, then 24, then 2.4, and the
  // limits apply last.
  const rounded = Math.round((Number(width) || DEFAULTS.width) * 10) / 10;
  return {
    fillOn: Boolean(fillOn),
    fill: color(fill, DEFAULTS.fill),
    strokeOn: Boolean(strokeOn),
    stroke: color(stroke, DEFAULTS.stroke),
    width: util.clamp(rounded, THINNEST, WIDEST),
  };
}

let style = normStyle(stored.read(KEY));

/** The look of new shapes, which is stored on this computer. */
export const toolStyle = {
  // A copy, so callers can't alter the stored style unnoticed.
  toolStyle: (): ShapeToolStyle => ({ ...style }),

  setToolStyle(patch: Partial<ShapeToolStyle>): void {
    // Replaced and saved before the event, so listeners that ask for the style get the new one.
    style = normStyle({ ...style, ...patch });
    stored.write(KEY, style);
    App.emit("shapestyle:changed", { ...style });
  },

  applyToolStyle(layer: Layer): Layer {
    const { fill, stroke } = Shape.ensure(layer);
    // Sets just these fields, so others such as the opacity stay.
    Object.assign(fill, { on: style.fillOn, color: style.fill });
    Object.assign(stroke, { on: style.strokeOn, color: style.stroke, width: style.width });
    return layer;
  },
} satisfies Partial<ShapeApi>;
