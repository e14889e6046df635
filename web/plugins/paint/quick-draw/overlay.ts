/*
 * Draws the quick gestures on top of the viewer. `drawOverlay` reads the running gesture and the
 * held keys afresh on each call and chooses between the colour ring, the brush circle and the
 * picker's cursor; a running gesture has priority over the cursor. No state is kept here, so a
 * change of gesture or keys only shows after the viewer's overlay is drawn again.
 */
import { App } from "../../../core/app";
import type { Point } from "../../../core/geometry";
import type { ViewerApi } from "../../../core/ports";
import { util } from "../../../core/util";
import type { QuickDrawApi } from "../quick-draw-api";
import { type Pick, running, type Sizing } from "./gestures";
import { keys } from "./keys";

type Ctx = CanvasRenderingContext2D;

const DARK = "rgba(0, 0, 0, 0.75)";
const LIGHT = "rgba(255, 255, 255, 0.95)";

function arc(
  ctx: Ctx,
  { x, y }: Point,
  r: number,
  colour: string,
  width: number,
  from = 0,
  to = Math.PI * 2,
) {
  ctx.beginPath();
  ctx.arc(x, y, r, from, to);
  ctx.strokeStyle = colour;
  ctx.lineWidth = width;
  ctx.stroke();
}

function cross(ctx: Ctx, { x, y }: Point, from: number, to: number, colour: string, width: number): void {
  ctx.beginPath();
  for (const [dx, dy] of [
    [1, 0],
    [-1, 0],
    [0, 1],
    [0, -1],
  ] as const) {
    ctx.moveTo(x + dx * from, y + dy * from);
    ctx.lineTo(x + dx * to, y + dy * to);
  }
  ctx.strokeStyle = colour;
  ctx.lineWidth = width;
  ctx.stroke();
}

/**
 * Draws a ring with the new colour in its upper half and the old one in its lower half. The ring is larger for a
 * finger, which hides its middle.
 */
function drawPick(ctx: Ctx, { at, colour, old, touch }: Pick): void {
  const [r, width] = touch ? [46, 14] : [30, 10];
  // Canvas angles run clockwise from the right, so π to 2π is the upper half.
  arc(ctx, at, r, colour ?? App.state.fg, width, Math.PI, 2 * Math.PI);
  arc(ctx, at, r, old || "#000000", width, 0, Math.PI);
  // The ring is centred on `r`, so its outlines lie just beyond half its width: without touch, the
  // ring spans 25 to 35 and the lines are at 36 and 24.
  arc(ctx, at, r + width / 2 + 1, DARK, 1.5);
  arc(ctx, at, r - width / 2 - 1, DARK, 1.5);
  cross(ctx, at, 0, 5, DARK, 3);
  cross(ctx, at, 0, 5, LIGHT, 1);
}

function drawSizing(ctx: Ctx, viewer: ViewerApi, { from, size, hardness }: Sizing): void {
  // `size` is a diameter in composition pixels: 40 px at zoom 0.5 gives a radius of 10 on screen.
  const r = Math.max(1, (size * viewer.effZoom()) / 2);
  const disc = ctx.createRadialGradient(from.x, from.y, 0, from.x, from.y, r);
  // The disc is even up to the hardness, then fades towards the edge. The cap keeps this stop
  // before the transparent one even at 100%.
  disc.addColorStop(util.clamp(hardness / 100, 0, 0.999), "rgba(255, 255, 255, 0.55)");
  disc.addColorStop(1, "rgba(255, 255, 255, 0)");
  ctx.beginPath();
  ctx.arc(from.x, from.y, r, 0, Math.PI * 2);
  ctx.fillStyle = disc;
  ctx.fill();
  arc(ctx, from, r + 0.5, DARK, 1);
  arc(ctx, from, Math.max(0.5, r - 0.5), "#ffd45c", 1);
  const text = `Cỡ ${size} px • Cứng ${hardness}%`;
  ctx.font = `12px ${getComputedStyle(document.body).fontFamily}`;
  ctx.textAlign = "center";
  ctx.textBaseline = "middle";
  const width = ctx.measureText(text).width + 16;
  const top = from.y + r + 8;
  ctx.beginPath();
  ctx.roundRect(from.x - width / 2, top, width, 20, 4);
  ctx.fillStyle = "rgba(10, 11, 14, 0.85)";
  ctx.fill();
  ctx.fillStyle = "#ffffff";
  ctx.fillText(text, from.x, top + 10.5);
}

/** Draws the colour picker's cursor, which is shown while Alt is held. */
function drawReady(ctx: Ctx, at: Point): void {
  arc(ctx, at, 9, DARK, 1);
  arc(ctx, at, 8, LIGHT, 1);
  cross(ctx, at, 4, 13, DARK, 3);
  cross(ctx, at, 4, 13, LIGHT, 1);
  ctx.fillStyle = App.state.fg;
  ctx.fillRect(at.x + 10, at.y + 10, 14, 14);
  ctx.lineWidth = 1;
  ctx.strokeStyle = LIGHT;
  // The half pixel puts this line just inside the swatch's edge, and the dark one just outside it.
  ctx.strokeRect(at.x + 10.5, at.y + 10.5, 13, 13);
  ctx.strokeStyle = DARK;
  ctx.strokeRect(at.x + 9.5, at.y + 9.5, 15, 15);
}

export const overlay = {
  drawOverlay(ctx, viewer, kind) {
    const gesture = running();
    const { mouse } = viewer;
    // Alt picks no colour with the eraser, and with Ctrl held as well, a press changes the brush
    // instead.
    const ready = kind === "brush" && keys.alt && !keys.ctrl && mouse !== null;
    if (!gesture && !ready) return false;
    ctx.save();
    if (gesture?.mode === "pick") drawPick(ctx, gesture);
    else if (gesture) drawSizing(ctx, viewer, gesture);
    else if (mouse) drawReady(ctx, viewer.compToScreen(mouse.x, mouse.y));
    ctx.restore();
    return true;
  },
} satisfies Partial<QuickDrawApi>;
