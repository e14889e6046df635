import { App } from "../../../../core/app";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { dragNumber } from "../../../../ui/drag";
import {
  Whiteboard,
  type WhiteboardApi,
  type WhiteboardPlan,
  type WhiteboardTrace,
} from "../../whiteboard-api";
import { penTipAt, phaseOf } from "../progress";
import { render } from "../render";
import { styleOf } from "../settings";
import { filmNow, scene } from "./scene";

/** Small animations in the properties panel. Each one shows a style in which an animated hand can draw a layer. */

type Ctx = CanvasRenderingContext2D;

/**
 * A small animation shows each style in which a hand can draw a layer. Width and height in pixels of the animation's
 * canvas, which is displayed at half this size.
 */
const TILE_SIDE_PX = 128;
/**
 * Width and height of a drawing style's sample animation, in the coordinates used for drawing it. The origin is in
 * the middle.
 */
const DRAWING_SPACE = 120;
const HAND_SCALE = 0.13;
/**
 * Milliseconds that the sample animation of a drawing style takes. `DRAWING_SHARE` is the part of this time in which
 * a hand draws. The finished picture is shown in the remaining time.
 */
const ANIMATION_MS = 3200;
const DRAWING_SHARE = 0.82;
/**
 * The properties panel contains animated samples of drawing styles. The loop that draws them stops this many frames
 * after the last sample was removed from the page.
 */
const MAX_IDLE_FRAMES = 30;

export const NONE = "none";

let lines: WhiteboardTrace | Promise<void> | null = null;
const plans = new Map<string, WhiteboardPlan>();
let pending = 0;
let idleFramesLeft = 0;
let frozen: number | null = null;
let turn = 0;

/**
 * Returns the pen movements for the animated sample of a drawing style. Returns null while the lines of the sample
 * picture are being detected.
 */
function planOf(style: string): WhiteboardPlan | null {
  const cachedPlan = plans.get(style);
  if (cachedPlan) return cachedPlan;
  const { id, fill, video } = styleOf(style);
  lines ??= Whiteboard.trace(scene(), 60).then((trace) => {
    lines = trace;
  });
  const trace = video ? { w: DRAWING_SPACE, h: DRAWING_SPACE, strokes: [] } : lines;
  if (trace instanceof Promise) return null;
  const plan = Whiteboard.buildPlan(trace, DRAWING_SPACE, DRAWING_SPACE, { style: id, fillPct: fill });
  plans.set(style, plan);
  return plan;
}

function drawNone(ctx: Ctx, picture: HTMLCanvasElement): void {
  ctx.globalAlpha = 0.35;
  ctx.drawImage(picture, -DRAWING_SPACE / 2, -DRAWING_SPACE / 2, DRAWING_SPACE, DRAWING_SPACE);
  ctx.globalAlpha = 1;
  ctx.strokeStyle = "#777";
  ctx.lineWidth = 7;
  ctx.beginPath();
  ctx.arc(0, 0, 30, 0, 2 * Math.PI);
  ctx.moveTo(-21, 21);
  ctx.lineTo(21, -21);
  ctx.stroke();
}

function drawTile({ dataset, width }: HTMLCanvasElement, ctx: Ctx, progress: number): void {
  const { style = NONE, hand = "khong", video } = dataset;
  const picture = video ? filmNow() : scene();
  ctx.reset();
  ctx.fillStyle = "#ffffff";
  ctx.fillRect(0, 0, width, width);
  ctx.translate(width / 2, width / 2);
  ctx.scale(width / DRAWING_SPACE, width / DRAWING_SPACE);
  if (style === NONE) {
    drawNone(ctx, picture);
    return;
  }
  const plan = planOf(style);
  if (progress >= 1 || !plan) {
    ctx.drawImage(picture, -DRAWING_SPACE / 2, -DRAWING_SPACE / 2, DRAWING_SPACE, DRAWING_SPACE);
    return;
  }
  if (plan.video) {
    ctx.fillStyle = "#20242c";
    ctx.fillRect(-DRAWING_SPACE / 2, -DRAWING_SPACE / 2, DRAWING_SPACE, DRAWING_SPACE);
  }
  const settings = { ...Whiteboard.DEF, lineW: 2.2, ...(plan.video && { paper: "" }) };
  const state = phaseOf(plan, Math.max(0.001, progress));
  render(ctx, plan, picture, settings, state);
  ctx.translate(...penTipAt(plan, state));
  ctx.scale(HAND_SCALE, HAND_SCALE);
  App.WBHands?.draw(ctx, hand);
}

/**
 * Whether the user can see this canvas, which shows an animated sample of a drawing style. Samples that nobody sees
 * aren't drawn, to save time.
 */
function isShown(tile: HTMLCanvasElement): boolean {
  if (!tile.checkVisibility({ visibilityProperty: true, contentVisibilityAuto: true })) return false;
  const { left, top, right, bottom } = tile.getBoundingClientRect();
  return bottom > 0 && right > 0 && top < innerHeight && left < innerWidth;
}

function progressNow(): number {
  const phase = (performance.now() % ANIMATION_MS) / ANIMATION_MS;
  return frozen ?? Math.min(1, phase / DRAWING_SHARE);
}

/**
 * Returns the animated samples of drawing styles that must be drawn in this frame. Normally these are all samples.
 * During playback and drags, only one sample is drawn per frame, so that the rest of the program stays smooth.
 */
function samplesOfThisFrame(samples: HTMLCanvasElement[]): HTMLCanvasElement[] {
  if (!App.state.playing && !dragNumber()) return samples;
  return samples.slice(++turn % samples.length).slice(0, 1);
}

function loop(): void {
  pending = 0;
  const tiles = [...document.querySelectorAll<HTMLCanvasElement>(".wb-tile canvas")];
  idleFramesLeft = tiles.length ? MAX_IDLE_FRAMES : idleFramesLeft - 1;
  if (idleFramesLeft < 0) return;
  if (!document.hidden) {
    const progress = progressNow();
    for (const tile of samplesOfThisFrame(tiles)) {
      const ctx = isShown(tile) && tile.getContext("2d");
      if (ctx) Renderer.borrowing(() => drawTile(tile, ctx, progress));
    }
  }
  pending = requestAnimationFrame(loop);
}

/** Starts the animated samples of drawing styles in the properties panel. */
export function kick(): void {
  idleFramesLeft = MAX_IDLE_FRAMES;
  if (!pending) pending = requestAnimationFrame(loop);
}

export const newTile = (style: string, hand: string, video: boolean): HTMLCanvasElement =>
  util.h("canvas", {
    width: TILE_SIDE_PX,
    height: TILE_SIDE_PX,
    dataset: { style, hand, ...(video && { video: "1" }) },
  });

export const tiles = {
  thumbFreeze(progress = null) {
    frozen = progress;
    kick();
  },
} satisfies Partial<WhiteboardApi>;
