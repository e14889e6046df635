import type { Turn } from "../decode/api";
import { turnUpright, uprightSize } from "../decode/turn";

/** The longer side in pixels: what a viewer shows of a film beside the panels. */
const MOST = 960;

/** How much of red and blue is seen in the brightness, by the frame's name for it. */
const SHARES: Record<string, [red: number, blue: number]> = {
  bt709: [0.2126, 0.0722],
  "bt2020-ncl": [0.2627, 0.0593],
};
const SHARES_ELSE: [number, number] = [0.299, 0.114];

/** The colours of a frame in main memory, of every `step`th pixel in both directions. */
async function pixels(frame: VideoFrame, step: number): Promise<ImageData> {
  const { width, height } = frame.visibleRect!;
  const planes = new Uint8Array(frame.allocationSize());
  const [light, blueness, redness] = (await frame.copyTo(planes)) as [PlaneLayout, PlaneLayout, PlaneLayout];
  const { matrix, fullRange } = frame.colorSpace;
  const [red, blue] = SHARES[matrix ?? ""] ?? SHARES_ELSE;
  const [black, scale, tint] = fullRange ? [0, 1, 1] : [16, 255 / 219, 255 / 224];
  const [toRed, toBlue] = [2 * (1 - red) * tint, 2 * (1 - blue) * tint];
  const toGreen = [(-toRed * red) / (1 - red - blue), (-toBlue * blue) / (1 - red - blue)] as const;
  const image = new ImageData(Math.ceil(width / step), Math.ceil(height / step));
  const { data } = image;
  let at = 0;
  for (let y = 0; y < height; y += step) {
    const row = light.offset + y * light.stride;
    const blueRow = blueness.offset + (y >> 1) * blueness.stride;
    const redRow = redness.offset + (y >> 1) * redness.stride;
    for (let x = 0; x < width; x += step) {
      const l = (planes[row + x]! - black) * scale;
      const b = planes[blueRow + (x >> 1)]! - 128;
      const r = planes[redRow + (x >> 1)]! - 128;
      data[at++] = l + r * toRed;
      data[at++] = l + r * toGreen[0] + b * toGreen[1];
      data[at++] = l + b * toBlue;
      data[at++] = 255;
    }
  }
  return image;
}

async function small(frame: VideoFrame): Promise<ImageBitmap | VideoFrame> {
  const { width, height } = frame.visibleRect!;
  const step = Math.ceil(Math.max(width, height) / MOST);
  return frame.format === "I420" ? createImageBitmap(await pixels(frame, step)) : frame;
}

/**
 * A small upright picture. The browser would first convert all pixels, which takes longer than decoding them; only frames
 * that lie on a graphics card are quicker drawn.
 */
export async function shrunk(frame: VideoFrame, turn: Turn): Promise<ImageBitmap> {
  const picture = await small(frame);
  const { displayWidth, displayHeight } = frame;
  if (picture !== frame && !turn.rotation && !turn.flip) return picture as ImageBitmap;
  const scale = Math.min(1, MOST / Math.max(displayWidth, displayHeight));
  const [w, h] = [displayWidth, displayHeight].map((side) => Math.max(1, Math.round(side * scale))) as [
    number,
    number,
  ];
  const canvas = new OffscreenCanvas(...uprightSize(turn, w, h));
  const ctx = canvas.getContext("2d", { willReadFrequently: picture !== frame })!;
  turnUpright(ctx, turn);
  ctx.drawImage(picture, -w / 2, -h / 2, w, h);
  return canvas.transferToImageBitmap();
}
