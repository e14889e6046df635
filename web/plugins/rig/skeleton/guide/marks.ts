import type { Pair } from "../../../../core/geometry";
import type { BindingMark } from "../../skeleton-api";

/**
 * Symbols in the panel for how a picture is attached to a bone: moved rigidly, bent, or bent only near the joints.
 */
export const SIGNS: Record<BindingMark, string> = { rigid: "▢", puppet: "∿", hard: "⟂" };

/**
 * Draws a small symbol on a bone. It shows whether the bone moves its picture rigidly or bends it. A dark disc behind
 * the symbol keeps it visible on every picture.
 */
export function drawMark(ctx: CanvasRenderingContext2D, mark: BindingMark, [x, y]: Pair): void {
  ctx.beginPath();
  ctx.arc(x, y, 7, 0, 2 * Math.PI);
  ctx.fillStyle = "rgba(18, 20, 24, 0.88)";
  ctx.fill();
  ctx.beginPath();
  if (mark === "rigid") ctx.rect(x - 3.5, y - 3.5, 7, 7);
  else if (mark === "puppet") {
    ctx.moveTo(x - 4, y + 1.5);
    ctx.bezierCurveTo(x - 2.5, y - 5, x, y - 3, x, y);
    ctx.bezierCurveTo(x, y + 3, x + 2.5, y + 5, x + 4, y - 1.5);
  } else {
    ctx.moveTo(x - 4, y + 3.5);
    ctx.lineTo(x + 4, y + 3.5);
    ctx.moveTo(x, y + 3.5);
    ctx.lineTo(x, y - 4);
  }
  ctx.lineWidth = 1.5;
  ctx.lineCap = ctx.lineJoin = "round";
  ctx.strokeStyle = "#ffd79a";
  ctx.stroke();
}
