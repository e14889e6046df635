import type { Rect } from "../screen-api";
import { fitBox, type Size } from "./geometry";

/** One part of a frame's pixels: its brightness, or its colours. */
interface Plane {
  data: Uint8Array;
  /** Index of the plane's first value in `data`. */
  start: number;
  width: number;
  height: number;
  /** Number of values for each pixel. */
  valuesPerPixel: number;
  /** Number of values from one row to the next. */
  stride: number;
}

/**
 * The colour planes of a frame, by its pixel format. Each number tells how many values one plane has for each pixel:
 * I420 keeps the two colour values in two planes, NV12 keeps both in one. A colour pixel covers 2 × 2 pixels of the
 * frame.
 */
const COLOUR_PLANES: Partial<Record<string, number[]>> = { I420: [1, 1], NV12: [2] };

/** Returns the planes of a frame: its brightness, followed by its colours. Width and height must be even. */
function planesOf(format: string, data: Uint8Array, { width, height }: Size): Plane[] {
  const planes: Plane[] = [{ data, start: 0, width, height, valuesPerPixel: 1, stride: width }];
  let start = width * height;
  for (const values of COLOUR_PLANES[format]!) {
    const stride = (width / 2) * values;
    planes.push({ data, start, width: width / 2, height: height / 2, valuesPerPixel: values, stride });
    start += stride * (height / 2);
  }
  return planes;
}

/**
 * Video frames store brightness and colours in separate planes. Returns the part of a plane inside a rectangle, which
 * is given in pixels of the whole frame.
 */
function partOf(plane: Plane, { x, y, w, h }: Rect, frameWidth: number): Plane {
  const scale = plane.width / frameWidth;
  const start = plane.start + y * scale * plane.stride + x * scale * plane.valuesPerPixel;
  return { ...plane, start, width: w * scale, height: h * scale };
}

/** Weights are whole numbers, which are much faster to calculate with. This is the weight 1. */
const WEIGHT_ONE = 256;

/**
 * Tells how to scale a row from `original` to `length` pixels. Each new value is mixed from two neighbouring original
 * values, whose indices are in `first` and `second`. `weight` is the weight of the second one.
 */
function interpolation(original: number, length: number, valuesPerPixel = 1) {
  const first = new Int32Array(length * valuesPerPixel);
  const second = new Int32Array(length * valuesPerPixel);
  const weight = new Int32Array(length * valuesPerPixel);
  for (let i = 0; i < first.length; i++) {
    const value = i % valuesPerPixel;
    const pixel = (i - value) / valuesPerPixel;
    const position = Math.min(Math.max(((pixel + 0.5) * original) / length - 0.5, 0), original - 1);
    const before = Math.floor(position);
    first[i] = before * valuesPerPixel + value;
    second[i] = Math.min(before + 1, original - 1) * valuesPerPixel + value;
    weight[i] = Math.round((position - before) * WEIGHT_ONE);
  }
  return { first, second, weight };
}

type Interpolation = ReturnType<typeof interpolation>;

/** Scales one row to another width. The results are multiplied by `WEIGHT_ONE`. */
function scaleRow(
  { data }: Plane,
  start: number,
  { first, second, weight }: Interpolation,
  to: Int32Array,
): void {
  for (let i = 0; i < to.length; i++)
    to[i] = data[start + first[i]] * (WEIGHT_ONE - weight[i]) + data[start + second[i]] * weight[i];
}

function scale(from: Plane, to: Plane): void {
  const across = interpolation(from.width, to.width, from.valuesPerPixel);
  const down = interpolation(from.height, to.height);
  // Each new row is mixed from two neighbouring rows of the original. These two are kept, already scaled to the new
  // width, because the next new row often needs them again.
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
      to.data[start + i] =
        (upper[i] * (WEIGHT_ONE - low) + lower[i] * low + (WEIGHT_ONE * WEIGHT_ONE) / 2) >> 16;
  }
}

export const canFit = ({ format }: VideoFrame): boolean => Boolean(format && COLOUR_PLANES[format]);

/**
 * Returns the largest box for a picture in the middle of a frame. All its numbers are even, because 2 × 2 pixels share
 * their colours.
 */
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
  // Fill the frame with black: no brightness, and colours in the middle of their range.
  data.fill(colorSpace.fullRange ? 0 : 16, 0, width * height).fill(128, width * height);
  const box = evenBox(size, visibleRect!);
  const parts = planesOf(format, data, size).map((plane) => partOf(plane, box, width));
  for (const [i, plane] of planesOf(format, original, visibleRect!).entries()) scale(plane, parts[i]);
  return new VideoFrame(data, { format, codedWidth: width, codedHeight: height, timestamp, colorSpace });
}
