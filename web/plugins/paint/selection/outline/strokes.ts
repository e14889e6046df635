/** Colours for lines that are visible on every background. Both are used together. */
export const DARK = "rgba(0, 0, 0, 0.85)";
export const LIGHT = "rgba(255, 255, 255, 0.95)";

const DASH_PX = 4;
/** Number of animation steps after which the dashes look the same again. */
export const PHASES = 2 * DASH_PX;

/**
 * Strokes a path with alternating dark and light dashes. Without `path`, strokes the context's current path. `phase`
 * moves the dashes along the path.
 */
export function strokeDashed(ctx: CanvasRenderingContext2D, path?: Path2D, phase = 0): void {
  ctx.lineWidth = 1;
  ctx.setLineDash([DASH_PX, DASH_PX]);
  for (const [colour, shift] of [
    [DARK, 0],
    [LIGHT, DASH_PX],
  ] as const) {
    ctx.strokeStyle = colour;
    ctx.lineDashOffset = shift - phase;
    if (path) ctx.stroke(path);
    else ctx.stroke();
  }
  ctx.setLineDash([]);
}

/** Strokes the current path with a light line on a wider dark one. */
export function strokeLined(ctx: CanvasRenderingContext2D): void {
  for (const [colour, width] of [
    [DARK, 2.2],
    [LIGHT, 1.2],
  ] as const) {
    ctx.strokeStyle = colour;
    ctx.lineWidth = width;
    ctx.stroke();
  }
}
