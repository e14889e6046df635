import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import type { MediaPeaks } from "../../../engine/media/api";
import { MediaSound } from "../../../engine/sound/api";
import { waveformKey } from "../../../engine/sound/looks";
import { envelope } from "../../../engine/sound/peaks";
import { type WaveKind, WaveX } from "../wave-lanes-api";

/** Maximum width in pixels of a canvas that browsers draw reliably. */
const MAX_PICTURE_WIDTH_PX = 16_000;
/** Sound level below which a waveform is drawn as silence. */
const SILENCE_LEVEL = 0.004;

const COLORS = {
  back: "#121a20",
  middle: "rgba(255,255,255,0.10)",
  half: "rgba(255,255,255,0.05)",
  raw: "rgba(140,225,255,0.28)",
  heard: "#8CE1FF",
  over: "#FF6040",
  text: "rgba(255,255,255,0.55)",
};

/** The canvas area for a waveform, in pixels of the page. `timeAt` converts a column into a time. */
interface WaveformArea {
  ctx: CanvasRenderingContext2D;
  width: number;
  height: number;
  /** Width of a physical screen pixel, in pixels of the page. */
  pixelWidth: number;
  timeAt(x: number): number;
}

function drawBack({ ctx, width, height }: WaveformArea): void {
  ctx.fillStyle = COLORS.back;
  ctx.fillRect(0, 0, width, height);
  for (const [part, color] of [
    [0.5, COLORS.middle],
    [0.25, COLORS.half],
    [0.75, COLORS.half],
  ] as const) {
    ctx.fillStyle = color;
    ctx.fillRect(0, Math.round(height * part), width, 1);
  }
}

/**
 * One column of a waveform: the lowest and highest sample in the time that the column covers, and the volume factor.
 */
interface Column {
  x: number;
  low: number;
  high: number;
  gain: number;
}

function columnsOf(
  { width, pixelWidth, timeAt }: WaveformArea,
  sound: MediaPeaks,
  kind: WaveKind,
  layer: Layer,
): Column[] {
  const columns: Column[] = [];
  for (let x = 0; x < width; x += pixelWidth) {
    const [t0, t1] = [timeAt(x), timeAt(x + pixelWidth)];
    const mediaStart = kind.timeAt(layer, t0);
    const range =
      mediaStart === null
        ? null
        : envelope(sound, mediaStart, kind.timeAt(layer, t1) ?? mediaStart + t1 - t0);
    if (!range || range.high - range.low < SILENCE_LEVEL) continue;
    columns.push({ x, ...range, gain: Math.max(0, kind.gainAt?.(layer, t0) ?? 1) });
  }
  return columns;
}

interface Span {
  x: number;
  top: number;
  bottom: number;
}

/**
 * Fills columns of a waveform with one colour. Neighbouring columns are joined into one outline, which is faster than
 * thousands of separate bars.
 */
function fillSpans({ ctx, pixelWidth }: WaveformArea, color: string, spans: readonly Span[]): void {
  ctx.fillStyle = color;
  ctx.beginPath();
  for (let from = 0, to = 1; from < spans.length; from = to++) {
    while (to < spans.length && spans[to]!.x - spans[to - 1]!.x < 1.5 * pixelWidth) to++;
    for (let i = from; i < to; i++) {
      const { x, top } = spans[i]!;
      ctx[i > from ? "lineTo" : "moveTo"](x, top);
      ctx.lineTo(x + pixelWidth, top);
    }
    for (let i = to - 1; i >= from; i--) {
      const { x, bottom } = spans[i]!;
      ctx.lineTo(x + pixelWidth, bottom);
      ctx.lineTo(x, bottom);
    }
  }
  ctx.fill();
}

function drawSound(area: WaveformArea, sound: MediaPeaks, kind: WaveKind, layer: Layer): void {
  const { height } = area;
  const mid = height / 2;
  const columns = columnsOf(area, sound, kind, layer);
  const span = (x: number, low: number, high: number): Span => {
    const top = mid - high * (mid - 2);
    return { x, top, bottom: top + Math.max(1, (high - low) * (mid - 2)) };
  };
  const faint = columns.filter(({ gain }) => gain < 1).map(({ x, low, high }) => span(x, low, high));
  const heard = columns
    .filter(({ gain }) => gain > 0)
    .map(({ x, low, high, gain }) => span(x, Math.max(-1, low * gain), Math.min(1, high * gain)));
  const above = columns.filter(({ high, gain }) => high * gain > 1);
  const below = columns.filter(({ low, gain }) => low * gain < -1);
  fillSpans(area, COLORS.raw, faint);
  fillSpans(area, COLORS.heard, heard);
  fillSpans(
    area,
    COLORS.over,
    above.map(({ x }) => ({ x, top: 0, bottom: 2 })),
  );
  fillSpans(
    area,
    COLORS.over,
    below.map(({ x }) => ({ x, top: height - 2, bottom: height })),
  );
}

function drawCurve({ ctx, width, height, timeAt }: WaveformArea, kind: WaveKind, layer: Layer): void {
  const { curve } = kind;
  if (!curve) return;
  ctx.strokeStyle = curve.color;
  ctx.lineWidth = 2;
  ctx.lineJoin = "round";
  ctx.beginPath();
  let broken = true;
  for (let x = 0; x < width; x++) {
    const value = curve.at(layer, timeAt(x));
    const gap = value === null || !Number.isFinite(value);
    if (!gap) ctx[broken ? "moveTo" : "lineTo"](x + 0.5, height - 2 - util.clamp(value, 0, 1) * (height - 4));
    broken = gap;
  }
  ctx.stroke();
}

function drawText({ ctx, height }: WaveformArea, text: string): void {
  ctx.font = "11px sans-serif";
  ctx.textBaseline = "middle";
  // Clear the middle line behind the text.
  ctx.fillStyle = COLORS.back;
  ctx.fillRect(3, height / 2 - 2, ctx.measureText(text).width + 6, 4);
  ctx.fillStyle = COLORS.text;
  ctx.fillText(text, 6, height / 2);
}

function draw(area: WaveformArea, kind: WaveKind, layer: Layer): void {
  const item = kind.media(layer);
  const sound = MediaSound.peaks(item);
  drawBack(area);
  if (sound && "peaks" in sound) drawSound(area, sound, kind, layer);
  drawCurve(area, kind, layer);
  if (!item?.url) drawText(area, "Không tìm thấy âm thanh nguồn");
  else if (!sound) drawText(area, "Đang đọc sóng âm…");
  else if ("none" in sound) drawText(area, "Không có tiếng");
}

/**
 * Returns the part of a clip's waveform to draw on one canvas: the whole clip, or a part that contains the position
 * `x`, because browsers limit the width of a canvas. `ratio`: screen pixels per pixel of the page.
 */
export function partAround(width: number, ratio: number, x: number): { from: number; width: number } {
  const maxWidth = Math.floor(MAX_PICTURE_WIDTH_PX / ratio);
  if (width <= maxWidth) return { from: 0, width };
  // Draw only a part of the waveform, which is too wide for one canvas. The part begins at a multiple of half its
  // width, so that it stays the same while the user scrolls a little.
  const halfWidth = Math.floor(maxWidth / 2);
  const from = Math.floor(util.clamp(x, 0, width - halfWidth) / halfWidth) * halfWidth;
  return { from, width: Math.min(maxWidth, width - from) };
}

/**
 * Determines how to draw a clip's waveform around the position `x`, in pixels from the clip's start. `pps`: zoom of
 * the timeline in pixels per second. The returned `part` is the area to draw, and `key` changes whenever the waveform
 * must be drawn again.
 */
export function pictureFor(layer: Layer, pps: number, x: number) {
  const kind = WaveX.kinds.sorted().find((one) => one.fits(layer))!;
  const ratio = Math.max(1, devicePixelRatio || 1);
  const part = partAround(Math.max(2, Math.round(layer.dur * pps)), ratio, x);
  const looks = [kind.id, kind.looks?.(layer), waveformKey(layer, kind.media(layer))];
  const key = [pps.toFixed(4), part.from, part.width, ratio, layer.start, layer.dur, ...looks].join("|");
  return { kind, ratio, part, key };
}

App.on("layer:left", (rt) => void delete rt.wave);

export function canvasOf(layer: Layer, pps: number, x = 0): HTMLCanvasElement {
  const { kind, ratio, part, key } = pictureFor(layer, pps, x);
  const drawn = layer.rt.wave;
  if (drawn?.key === key) return drawn.canvas;
  const canvas = drawn?.canvas ?? util.h("canvas", { class: "tl-wavex-cv" });
  const [w, h] = [part.width, WaveX.ROWH].map((length) => Math.round(length * ratio)) as [number, number];
  // Set the size only if it has changed, because setting it allocates new memory.
  if (canvas.width !== w) canvas.width = w;
  if (canvas.height !== h) canvas.height = h;
  canvas.style.cssText = `left:${part.from}px;width:${part.width}px;height:${WaveX.ROWH}px`;
  const ctx = canvas.getContext("2d")!;
  ctx.setTransform(w / part.width, 0, 0, ratio, 0, 0);
  const timeAt = (column: number) => layer.start + (part.from + column) / pps;
  const size = { width: part.width, height: WaveX.ROWH, pixelWidth: part.width / w };
  draw({ ctx, ...size, timeAt }, kind, layer);
  WaveX.stats.draws++;
  layer.rt.wave = { canvas, key };
  return canvas;
}
