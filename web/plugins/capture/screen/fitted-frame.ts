import type { Rect } from "../screen-api";
import { fitBox, type Size } from "./geometry";

/** One part of a frame's pixels, which has its own rows. */
interface Plane {
  data: Uint8Array;
  /** Index of the first value. */
  start: number;
  width: number;
  height: number;
  /** Number of values for each pixel of this plane. */
  values: number;
  /** Number of values from one row to the next. */
  stride: number;
}

/**
 * The planes of each format: brightness first, then colours, which two by two pixels share. Colours have one value in a
 * plane, or two.
 */
const COLOUR_PLANES: Partial<Record<string, number[]>> = { I420: [1, 1], NV12: [2] };

/** Returns the planes in the pixels of a frame with an even size. */
function planesOf(format: string, data: Uint8Array, { width, height }: Size): Plane[] {
  const planes: Plane[] = [{ data, start: 0, width, height, values: 1, stride: width }];
  let start = width * height;
  for (const values of COLOUR_PLANES[format]!) {
    const stride = (width / 2) * values;
    planes.push({ data, start, width: width / 2, height: height / 2, values, stride });
    start += stride * (height / 2);
  }
  return planes;
}

/** Returns the part of a plane that a box of the whole frame covers. */
function partOf(plane: Plane, { x, y, w, h }: Rect, frameWidth: number): Plane {
  const scale = plane.width / frameWidth;
  const start = plane.start + y * scale * plane.stride + x * scale * plane.values;
  return { ...plane, start, width: w * scale, height: h * scale };
}

/** Weights are whole numbers, because these are much faster to calculate with. */
const ONE = 256;

/** For each value of a scaled row: the two original values beside it, and the weight of the second one. */
function placesIn(original: number, length: number, values = 1) {
  const first = new Int32Array(length * values);
  const second = new Int32Array(length * values);
  const weight = new Int32Array(length * values);
  for (let i = 0; i < first.length; i++) {
    const value = i % values;
    const pixel = (i - value) / values;
    const at = Math.min(Math.max(((pixel + 0.5) * original) / length - 0.5, 0), original - 1);
    const before = Math.floor(at);
    first[i] = before * values + value;
    second[i] = Math.min(before + 1, original - 1) * values + value;
    weight[i] = Math.round((at - before) * ONE);
  }
  return { first, second, weight };
}

type Places = ReturnType<typeof placesIn>;

/** Scales one row to another width. The results are multiplied by `ONE`. */
function scaleRow({ data }: Plane, start: number, { first, second, weight }: Places, to: Int32Array): void {
  for (let i = 0; i < to.length; i++)
    to[i] = data[start + first[i]] * (ONE - weight[i]) + data[start + second[i]] * weight[i];
}

function scale(from: Plane, to: Plane): void {
  const across = placesIn(from.width, to.width, from.values);
  const down = placesIn(from.height, to.height);
  // Rows with the new width. Enlarged pictures need each of them several times.
  const rows = [0, 1].map(() => ({ y: -1, values: new Int32Array(across.first.length) }));
  const rowAt = (y: number) => {
    const row = rows[y % 2];
    if (row.y !== y) scaleRow(from, from.start + y * from.stride, across, row.values);
    row.y = y;
    return row.values;
  };
  for (let y = 0; y < to.height; y++) {
    const upper = rowAt(down.first[y]);
    const lower = rowAt(down.second[y]);
    const low = down.weight[y];
    const start = to.start + y * to.stride;
    for (let i = 0; i < upper.length; i++)
      to.data[start + i] = (upper[i] * (ONE - low) + lower[i] * low + (ONE * ONE) / 2) >> 16;
  }
}

export const canFit = ({ format }: VideoFrame): boolean => Boolean(format && COLOUR_PLANES[format]);

/** Returns the largest box for a picture in the middle of a frame. Its numbers are even, as pixels share colours. */
function evenBox({ width, height }: Size, picture: Size): Rect {
  const even = (length: number) => 2 * Math.round(length / 2);
  const { x, y, w, h } = fitBox(new DOMRect(0, 0, width, height), picture);
  return {
    x: even(x),
    y: even(y),
    w: Math.min(even(w), width - even(x)),
    h: Math.min(even(h), height - even(y)),
  };
}

/**
 * Returns a frame of the given size with a picture of another size, which is scaled to fit. Both sizes are even.
 *
 * The picture keeps its format. A canvas would change its colours, because encoders convert canvases in their own way
 * and files tell the colour space only of their first picture.
 */
export async function fittedFrame(picture: VideoFrame, size: Size): Promise<VideoFrame> {
  const { colorSpace, timestamp, visibleRect } = picture;
  const format = picture.format!;
  const original = new Uint8Array(picture.allocationSize());
  await picture.copyTo(original);
  const { width, height } = size;
  const data = new Uint8Array((width * height * 3) / 2);
  // Around the picture, the frame is black: no brightness, and colours in the middle of their range.
  data.fill(colorSpace.fullRange ? 0 : 16, 0, width * height).fill(128, width * height);
  const box = evenBox(size, visibleRect!);
  const parts = planesOf(format, data, size).map((plane) => partOf(plane, box, width));
  for (const [i, plane] of planesOf(format, original, visibleRect!).entries()) scale(plane, parts[i]);
  return new VideoFrame(data, { format, codedWidth: width, codedHeight: height, timestamp, colorSpace });
}
