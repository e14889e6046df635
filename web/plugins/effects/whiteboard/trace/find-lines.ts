import type { PathPoint } from "../../../../model/path/bezier";
import type { Stroke } from "../../whiteboard-api";
import { blur, edgesOf, greyOf } from "./edges";
import { link, rdp, smooth } from "./lines";
import { clearBorder, morph, thin } from "./marks";

/** A picture made smaller for the search, and the size that it had. */
export interface SmallPicture {
  rgba: Uint8ClampedArray;
  w: number;
  h: number;
  fullW: number;
  fullH: number;
}

/** More strokes than this neither look better nor can be drawn in time. */
const MOST = 2500;
/** Where more of a picture is dark, the dark parts are areas and no lines. */
const MOSTLY_DARK = 0.35;
/** Of a drawing, all that is covered by half counts as dark: otherwise strokes of a thin brush would fall to pieces. */
const COVERED = 165;
/** From a dark line to the edges beside it, in pixels. */
const BESIDE = 3;
/** Half the width from which on something dark is an area and has an outline; pixels at a round edge belong to it. */
const THICK = 9;
const ROUND = 3;

/** How large a picture is made for the search. */
export function searchSize(fullW: number, fullH: number, detail: number): { w: number; h: number } {
  const scale = Math.min(1, Math.round(320 + 3.2 * detail) / Math.max(fullW, fullH));
  return { w: Math.max(8, Math.round(fullW * scale)), h: Math.max(8, Math.round(fullH * scale)) };
}

function clearAround(edges: Uint8Array, dark: Uint8Array, w: number, h: number): void {
  for (let y = 0; y < h; y++) {
    for (let x = 0; x < w; x++) {
      if (!dark[y * w + x]) continue;
      const [left, right] = [Math.max(0, x - BESIDE), Math.min(w - 1, x + BESIDE)];
      for (let row = Math.max(0, y - BESIDE); row <= Math.min(h - 1, y + BESIDE); row++) {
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

/** Takes what is too thick for a line out of the map: its middle would say nothing about its form. */
function dropAreas(dark: Uint8Array, w: number, h: number): void {
  const cores = grown(dark, w, h, -THICK);
  if (!cores.includes(1)) return;
  const areas = grown(cores, w, h, THICK + ROUND);
  for (let i = 0; i < dark.length; i++) if (areas[i]) dark[i] = 0;
}

/** Gives drawn lines one line along their middle in place of the two edges beside them. */
function centreLines(edges: Uint8Array, grey: Float32Array, w: number, h: number, limit: number): void {
  const dark = Uint8Array.from(grey, (value) => Number(value < limit));
  const count = dark.reduce((sum, one) => sum + one, 0);
  if (!count || count >= MOSTLY_DARK * dark.length) return;
  dropAreas(dark, w, h);
  clearAround(edges, dark, w, h);
  // Small holes would split the middle in two.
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

/** The longest ones, the longest first. */
function longest(strokes: Stroke[]): Stroke[] {
  const measured = strokes.map((stroke) => ({ stroke, length: lengthOf(stroke) }));
  return measured
    .sort((a, b) => b.length - a.length)
    .slice(0, MOST)
    .map(({ stroke }) => stroke);
}

/**
 * The lines of a picture in its full size: the middle of those that were drawn, and the edges of areas. The same
 * picture always gives the same lines. With `transparent`, all that covers its pixel is looked at as drawn.
 */
export function findLines(picture: SmallPicture, detail: number, transparent: boolean): Stroke[] {
  const { rgba, w, h, fullW, fullH } = picture;
  const grey = greyOf(rgba, transparent);
  blur(grey, w, h);
  const edges = edgesOf(grey, w, h, detail);
  centreLines(edges, grey, w, h, transparent ? COVERED : 70 + 0.6 * detail);
  thin(edges, w, h);
  const lines = link(edges, w, h, Math.round(4 + (100 - detail) / 12));
  const strokes = lines.map((line) =>
    rdp(smooth(line, 3), 0.6).map(([x, y]): PathPoint => [(x * fullW) / w, (y * fullH) / h]),
  );
  return strokes.length > MOST ? longest(strokes) : strokes;
}
