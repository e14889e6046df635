import type { Turn } from "../decode/api";
import { isHdr } from "../decode/pixels";
import { turnUpright, uprightSize } from "../decode/turn";

/**
 * Length of a preview picture's longer side in pixels. More pixels would hardly be visible, since the viewer is
 * usually not larger than this.
 */
const MAX_SIDE = 960;

/** Weights of red and blue in the brightness, by the name of the frame's colour matrix. */
const LUMA_WEIGHTS: Record<string, [red: number, blue: number]> = {
  bt709: [0.2126, 0.0722],
  "bt2020-ncl": [0.2627, 0.0593],
};
const SD_LUMA_WEIGHTS: [number, number] = [0.299, 0.114];

/**
 * Video frames store how blue each pixel is compared with its brightness. To get the blue of an RGB colour, this value
 * is multiplied by a factor. Without a graphics card, browsers never use a larger factor than this for media elements.
 * Previews do the same, so that their colours match.
 */
const MAX_BLUE_FACTOR_WITHOUT_CARD = 2;

/** Converts a YUV frame to RGB, but only every `step`th pixel in both directions. */
async function rgbPixels(frame: VideoFrame, step: number, hasGraphicsCard: boolean): Promise<ImageData> {
  const { width, height } = frame.visibleRect!;
  const planes = new Uint8Array(frame.allocationSize());
  const [luma, chromaBlue, chromaRed] = (await frame.copyTo(planes)) as [
    PlaneLayout,
    PlaneLayout,
    PlaneLayout,
  ];
  const { matrix, fullRange } = frame.colorSpace;
  // `matrix` names the formula for converting the frame's colours to RGB. The name is missing only in HD films, which
  // use "bt709". For SD films, `decoderConfig` adds it.
  const [red, blue] = LUMA_WEIGHTS[matrix ?? "bt709"] ?? SD_LUMA_WEIGHTS;
  const [black, scale, tint] = fullRange ? [0, 1, 1] : [16, 255 / 219, 255 / 224];
  const [toRed, toBlue] = [2 * (1 - red) * tint, 2 * (1 - blue) * tint];
  const toGreen = [(-toRed * red) / (1 - red - blue), (-toBlue * blue) / (1 - red - blue)] as const;
  const shownBlue = hasGraphicsCard ? toBlue : Math.min(toBlue, MAX_BLUE_FACTOR_WITHOUT_CARD);
  const image = new ImageData(Math.ceil(width / step), Math.ceil(height / step));
  const { data } = image;
  let at = 0;
  for (let y = 0; y < height; y += step) {
    const row = luma.offset + y * luma.stride;
    const blueRow = chromaBlue.offset + (y >> 1) * chromaBlue.stride;
    const redRow = chromaRed.offset + (y >> 1) * chromaRed.stride;
    for (let x = 0; x < width; x += step) {
      const l = (planes[row + x]! - black) * scale;
      const b = planes[blueRow + (x >> 1)]! - 128;
      const r = planes[redRow + (x >> 1)]! - 128;
      data[at++] = l + r * toRed;
      data[at++] = l + r * toGreen[0] + b * toGreen[1];
      data[at++] = l + b * shownBlue;
      data[at++] = 255;
    }
  }
  return image;
}

async function small(frame: VideoFrame, hasGraphicsCard: boolean): Promise<ImageBitmap | VideoFrame> {
  const { width, height } = frame.visibleRect!;
  const step = Math.ceil(Math.max(width, height) / MAX_SIDE);
  return frame.format === "I420" && !isHdr(frame)
    ? createImageBitmap(await rgbPixels(frame, step, hasGraphicsCard))
    : frame;
}

/**
 * Returns a small upright picture of a decoded video frame.
 *
 * If the frame is in main memory, browsers draw it slowly, because they convert all its pixels first. So only the
 * pixels that the small picture needs are converted here. Frames on the graphics card are drawn directly.
 */
export async function shrunk(frame: VideoFrame, turn: Turn, hasGraphicsCard: boolean): Promise<ImageBitmap> {
  const picture = await small(frame, hasGraphicsCard);
  const { displayWidth, displayHeight } = frame;
  if (picture !== frame && !turn.rotation && !turn.flip) return picture as ImageBitmap;
  const scale = Math.min(1, MAX_SIDE / Math.max(displayWidth, displayHeight));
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
