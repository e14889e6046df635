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

/** For each pixel of a scaled row: the original pixel that it shows, and the weight of the next one beside it. */
function placesIn(original: number, length: number) {
  const first = new Int32Array(length);
  const weight = new Int32Array(length);
  for (let i = 0; i < length; i++) {
    const at = Math.min(Math.max(((i + 0.5) * original) / length - 0.5, 0), original - 1);
    first[i] = Math.floor(at);
    weight[i] = Math.round((at - first[i]) * ONE);
  }
  return { first, weight };
}

function scale(from: Plane, to: Plane): void {
  const { data, values } = from;
  const across = placesIn(from.width, to.width);
  const down = placesIn(from.height, to.height);
  for (let y = 0; y < to.height; y++) {
    const low = down.weight[y];
    const row = from.start + down.first[y] * from.stride;
    // The last row and the last pixel have no next one, and need none: its weight is 0.
    const below = low ? from.stride : 0;
    let out = to.start + y * to.stride;
    for (let x = 0; x < to.width; x++) {
      const right = across.weight[x];
      const beside = right ? values : 0;
      const end = row + (across.first[x] + 1) * values;
      for (let i = end - values; i < end; i++) {
        const upper = data[i] * (ONE - right) + data[i + beside] * right;
        const lower = data[i + below] * (ONE - right) + data[i + below + beside] * right;
        to.data[out++] = (upper * (ONE - low) + lower * low + (ONE * ONE) / 2) >> 16;
      }
    }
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
