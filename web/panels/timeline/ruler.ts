import { App } from "../../core/app";
import { util } from "../../core/util";
import { scheduleTimelines } from "./api";
import { SAMPLE_LABELS, snapPx, tickSteps, ticksIn } from "./ruler-ticks";
import type { Timeline } from "./timeline";
import { showZoom } from "./zoom";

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

let cachedLook: Look | null = null;
/** Counts how often the colours have changed. The user may turn on a contrast theme while the program runs. */
let themes = 0;
App.on("theme:changed", () => {
  cachedLook = null;
  themes++;
  scheduleTimelines();
});

function readLook(canvas: HTMLElement): Look {
  const style = getComputedStyle(canvas);
  // A contrast theme defines these colours by names of the system, such as "CanvasText". Read the colour that the name
  // stands for at present.
  const color = (name: string) => {
    canvas.style.color = `var(${name})`;
    return style.color;
  };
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
function resizeCanvas(
  canvas: HTMLCanvasElement,
  wantedWidth: number,
): { ctx: CanvasRenderingContext2D; width: number } {
  const ratio = devicePixelRatio || 1;
  const pixelWidth = Math.max(1, Math.floor(wantedWidth * ratio));
  const pixelHeight = Math.round(RULER_HEIGHT * ratio);
  if (canvas.width !== pixelWidth || canvas.height !== pixelHeight) {
    canvas.width = pixelWidth;
    canvas.height = pixelHeight;
    canvas.style.width = `${pixelWidth / ratio}px`;
    canvas.style.height = `${pixelHeight / ratio}px`;
  }
  const ctx = canvas.getContext("2d")!;
  ctx.setTransform(ratio, 0, 0, ratio, 0, 0);
  ctx.clearRect(0, 0, wantedWidth + 1, RULER_HEIGHT);
  return { ctx, width: pixelWidth / ratio };
}

/** Returns a function that draws vertical lines, one device pixel wide, down to the lower edge. */
function lineDrawer(ctx: CanvasRenderingContext2D, lineWidth: number) {
  return (x: number, top: number, color: string) => {
    ctx.fillStyle = color;
    ctx.fillRect(x - lineWidth / 2, top, lineWidth, RULER_HEIGHT - top);
  };
}

/** Draws the visible part of the ruler for the open composition. */
export function drawRuler(tl: Timeline): void {
  const { duration, fps = 30 } = App.project.comp;
  const { canvas, pps } = tl;
  const { left } = tl.seen;
  const mode = util.timeMode();
  // Most renders don't change the ruler, so skip drawing it if nothing has changed.
  const state = [tl.seen.width, left, pps, fps, duration, mode, devicePixelRatio, themes].join();
  if (state === tl.rulerShows) return;
  tl.rulerShows = state;
  // The range of the zoom slider depends on the length of the film and on the width of the timeline.
  showZoom(tl);
  cachedLook ??= readLook(canvas);
  const colors = cachedLook;
  const { ctx, width } = resizeCanvas(canvas, Math.max(MIN_WIDTH, tl.seen.width));
  ctx.font = colors.font;
  ctx.textBaseline = "top";
  const framesPerSecond = Math.max(1, Math.round(fps));
  const pixelsPerFrame = pps / fps;
  const { label, minor } = tickSteps(
    framesPerSecond,
    pixelsPerFrame,
    ctx.measureText(SAMPLE_LABELS[mode]).width + LABEL_GAP,
  );
  const ticks = ticksIn(left, left + width, pixelsPerFrame, minor || label);
  const lineWidth = 1 / (devicePixelRatio || 1);
  const xOf = (t: number) => snapPx(t * pps - left) + lineWidth / 2;
  const line = lineDrawer(ctx, lineWidth);

  for (const f of ticks) {
    if (f % label === 0) line(xOf(f / fps), 12, colors.major);
    else if (f % framesPerSecond === 0) line(xOf(f / fps), 17, colors.second);
    else line(xOf(f / fps), 21, colors.frame);
  }
  const labels = ticks
    .filter((f) => f % label === 0)
    .map((f) => ({ f, text: util.fmtT(f / fps, fps, mode), x: xOf(f / fps) }));
  ctx.fillStyle = colors.label;
  for (const { text, x } of labels) ctx.fillText(text, x + 3, 3);
  line(xOf(duration), 0, colors.end);
  tl.rulerInfo = { fps, nom: framesPerSecond, pps, pf: pixelsPerFrame, label, minor, mode, ticks, labels };
}
