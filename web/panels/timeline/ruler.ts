import { App } from "../../core/app";
import { util } from "../../core/util";
import { SAMPLE_LABELS, snapPx, tickSteps, ticksIn } from "./ruler-ticks";
import type { Timeline } from "./timeline";

const RULER_HEIGHT = 28;
const LABEL_GAP = 14;
const MIN_WIDTH = 50;

interface Look {
  font: string;
  label: string;
  major: string;
  second: string;
  frame: string;
  end: string;
}

let look: Look | null = null;

function readLook(canvas: HTMLElement): Look {
  const style = getComputedStyle(canvas);
  const color = (name: string) => style.getPropertyValue(name).trim();
  return {
    font: `10px ${style.fontFamily}`,
    label: color("--text-dim"),
    major: color("--text-dim"),
    second: color("--text-off"),
    frame: color("--line-strong"),
    end: color("--danger-text"),
  };
}

/** Resizes the canvas to a whole number of device pixels, so that its lines are sharp at every display scale. */
function size(canvas: HTMLCanvasElement, wanted: number): { ctx: CanvasRenderingContext2D; width: number } {
  const ratio = devicePixelRatio || 1;
  const pixels = Math.max(1, Math.floor(wanted * ratio));
  const tall = Math.round(RULER_HEIGHT * ratio);
  if (canvas.width !== pixels || canvas.height !== tall) {
    canvas.width = pixels;
    canvas.height = tall;
    canvas.style.width = `${pixels / ratio}px`;
    canvas.style.height = `${tall / ratio}px`;
  }
  const ctx = canvas.getContext("2d")!;
  ctx.setTransform(ratio, 0, 0, ratio, 0, 0);
  ctx.clearRect(0, 0, wanted + 1, RULER_HEIGHT);
  return { ctx, width: pixels / ratio };
}

/** Returns a function that draws vertical lines, one device pixel wide, down to the lower edge. */
function liner(ctx: CanvasRenderingContext2D, hair: number) {
  return (x: number, top: number, color: string) => {
    ctx.fillStyle = color;
    ctx.fillRect(x - hair / 2, top, hair, RULER_HEIGHT - top);
  };
}

/** Draws the visible part of the ruler for the open composition. */
export function drawRuler(tl: Timeline): void {
  const { duration, fps = 30 } = App.project.comp;
  const { canvas, pps } = tl;
  const { left } = tl.seen;
  const mode = util.timeMode();
  // Most renders don't change the ruler, so skip drawing it if nothing has changed.
  const shows = [tl.seen.width, left, pps, fps, duration, mode, devicePixelRatio].join();
  if (shows === tl.rulerShows) return;
  tl.rulerShows = shows;
  look ??= readLook(canvas);
  const colors = look;
  const { ctx, width } = size(canvas, Math.max(MIN_WIDTH, tl.seen.width));
  ctx.font = colors.font;
  ctx.textBaseline = "top";
  const nom = Math.max(1, Math.round(fps));
  const pf = pps / fps;
  const { label, minor } = tickSteps(nom, pf, ctx.measureText(SAMPLE_LABELS[mode]).width + LABEL_GAP);
  const ticks = ticksIn(left, left + width, pf, minor || label);
  const hair = 1 / (devicePixelRatio || 1);
  const xOf = (t: number) => snapPx(t * pps - left) + hair / 2;
  const line = liner(ctx, hair);

  for (const f of ticks) {
    if (f % label === 0) line(xOf(f / fps), 12, colors.major);
    else if (f % nom === 0) line(xOf(f / fps), 17, colors.second);
    else line(xOf(f / fps), 21, colors.frame);
  }
  const labels = ticks
    .filter((f) => f % label === 0)
    .map((f) => ({ f, text: util.fmtT(f / fps, fps, mode), x: xOf(f / fps) }));
  ctx.fillStyle = colors.label;
  for (const { text, x } of labels) ctx.fillText(text, x + 3, 3);
  line(xOf(duration), 0, colors.end);
  tl.rulerInfo = { fps, nom, pps, pf, label, minor, mode, ticks, labels };
}
