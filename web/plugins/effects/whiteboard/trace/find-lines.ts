import type { PathPoint } from "../../../../model/path/bezier";
import type { Stroke } from "../../whiteboard-api";
import { blur, edgesOf, greyOf } from "./edges";
import { link, rdp, smooth } from "./lines";
import { clearBorder, morph, thin } from "./marks";

/** A downscaled picture in which lines are detected. `fullW` and `fullH` are the size of the original. */
export interface SmallPicture {
  rgba: Uint8ClampedArray;
  w: number;
  h: number;
  fullW: number;
  fullH: number;
}

/**
 * Maximum number of lines that an animated hand draws for a picture. More lines don't look better, and take too long
 * to draw.
 */
const MAX_STROKES = 2500;
/** If a larger share of the picture is dark, the dark parts are treated as areas and not as lines. */
const MAX_DARK_SHARE = 0.35;
/**
 * Brightness below which a pixel of a drawing counts as a line. This includes half-transparent pixels, because
 * strokes of thin brushes would otherwise break into pieces.
 */
const MAX_LINE_BRIGHTNESS = 165;
/**
 * An animated hand draws the middle of each line, not the edges on both sides of the line. Detected edges are removed
 * if they are at most this many pixels away from a line.
 */
const EDGE_DISTANCE_PX = 3;
/**
 * Dark shapes with at least this radius in pixels are areas, and thinner ones are lines. Areas are removed before
 * lines are searched.
 */
const MIN_AREA_RADIUS_PX = 9;
/**
 * Large dark areas are removed from the picture together with this many pixels around them. Otherwise the corners of
 * the areas would remain and look like lines.
 */
const ROUND_EDGE_PX = 3;

/** Returns the size to which a picture is reduced before its lines are detected. `detail` is from 0 to 100. */
export function searchSize(fullW: number, fullH: number, detail: number): { w: number; h: number } {
  const scale = Math.min(1, Math.round(320 + 3.2 * detail) / Math.max(fullW, fullH));
  return { w: Math.max(8, Math.round(fullW * scale)), h: Math.max(8, Math.round(fullH * scale)) };
}

function clearAround(edges: Uint8Array, dark: Uint8Array, w: number, h: number): void {
  for (let y = 0; y < h; y++) {
    for (let x = 0; x < w; x++) {
      if (!dark[y * w + x]) continue;
      const [left, right] = [Math.max(0, x - EDGE_DISTANCE_PX), Math.min(w - 1, x + EDGE_DISTANCE_PX)];
      for (let row = Math.max(0, y - EDGE_DISTANCE_PX); row <= Math.min(h - 1, y + EDGE_DISTANCE_PX); row++) {
        for (let i = row * w + left; i <= row * w + right; i++) edges[i] = 0;
      }
    }
  }
}

function grown(map: Uint8Array, w: number, h: number, pixels: number): Uint8Array {
  const next = map.slice();
  for (let i = 0; i < Math.abs(pixels); i++) morph(next, w, h, pixels > 0);
  return next;
}

/** Removes dark areas that are too thick to be lines. */
function dropAreas(dark: Uint8Array, w: number, h: number): void {
  const cores = grown(dark, w, h, -MIN_AREA_RADIUS_PX);
  if (!cores.includes(1)) return;
  const areas = grown(cores, w, h, MIN_AREA_RADIUS_PX + ROUND_EDGE_PX);
  for (let i = 0; i < dark.length; i++) if (areas[i]) dark[i] = 0;
}

/** Replaces the two detected edges of each drawn line by a single line in its middle. */
function centreLines(edges: Uint8Array, grey: Float32Array, w: number, h: number, limit: number): void {
  const dark = Uint8Array.from(grey, (value) => Number(value < limit));
  const count = dark.reduce((sum, one) => sum + one, 0);
  if (!count || count >= MAX_DARK_SHARE * dark.length) return;
  dropAreas(dark, w, h);
  clearAround(edges, dark, w, h);
  // Fill small holes in the dark lines. Otherwise `thin`, which reduces each line to its middle, would split the line
  // in two around each hole.
  morph(dark, w, h, true);
  morph(dark, w, h, false);
  clearBorder(dark, w, h);
  thin(dark, w, h);
  for (const [i, one] of dark.entries()) if (one) edges[i] = 1;
}

function lengthOf(stroke: Stroke): number {
  let length = 0;
  for (let i = 1; i < stroke.length; i++) {
    length += Math.hypot(stroke[i]![0] - stroke[i - 1]![0], stroke[i]![1] - stroke[i - 1]![1]);
  }
  return length;
}

/** Returns the longest strokes, beginning with the longest. */
function longest(strokes: Stroke[]): Stroke[] {
  const measured = strokes.map((stroke) => ({ stroke, length: lengthOf(stroke) }));
  return measured
    .sort((a, b) => b.length - a.length)
    .slice(0, MAX_STROKES)
    .map(({ stroke }) => stroke);
}

/**
 * Returns the lines in a picture: the middle of drawn lines, and the outlines of areas. Their coordinates are in
 * pixels of the original picture, before it was downscaled. With `transparent`, every opaque pixel counts as drawn.
 */
export function findLines(picture: SmallPicture, detail: number, transparent: boolean): Stroke[] {
  const { rgba, w, h, fullW, fullH } = picture;
  const grey = greyOf(rgba, transparent);
  blur(grey, w, h);
  const edges = edgesOf(grey, w, h, detail);
  centreLines(edges, grey, w, h, transparent ? MAX_LINE_BRIGHTNESS : 70 + 0.6 * detail);
  thin(edges, w, h);
  const lines = link(edges, w, h, Math.round(4 + (100 - detail) / 12));
  const strokes = lines.map((line) =>
    rdp(smooth(line, 3), 0.6).map(([x, y]): PathPoint => [(x * fullW) / w, (y * fullH) / h]),
  );
  return strokes.length > MAX_STROKES ? longest(strokes) : strokes;
}
