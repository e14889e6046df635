/** Lines over the picture that can be seen on every colour. */
export const DARK = "rgba(0, 0, 0, 0.85)";
export const LIGHT = "rgba(255, 255, 255, 0.95)";

const DASH = 4;
/** After so many steps the dashes look as before. */
export const PHASES = 2 * DASH;

/** Strokes the current path, or the given one, in dashes of dark and light in turn. */
export function dashed(ctx: CanvasRenderingContext2D, path?: Path2D, phase = 0): void {
  ctx.lineWidth = 1;
  ctx.setLineDash([DASH, DASH]);
  for (const [colour, shift] of [
    [DARK, 0],
    [LIGHT, DASH],
  ] as const) {
    ctx.strokeStyle = colour;
    ctx.lineDashOffset = shift - phase;
    if (path) ctx.stroke(path);
    else ctx.stroke();
  }
  ctx.setLineDash([]);
}

/** Strokes the current path in dark and over that in light. */
export function lined(ctx: CanvasRenderingContext2D): void {
  for (const [colour, width] of [
    [DARK, 2.2],
    [LIGHT, 1.2],
  ] as const) {
    ctx.strokeStyle = colour;
    ctx.lineWidth = width;
    ctx.stroke();
  }
}
