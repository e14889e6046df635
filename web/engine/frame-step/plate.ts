import type { FrameSource } from "../decode/api";

/** What holds the picture of a decoder while it is drawn. */
interface Plate {
  frame: VideoFrame;
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
  pixels: ImageData;
}

const plates = new WeakMap<FrameSource, Plate>();

/** Other frames lie on the graphics card, or have colours that only the compositor can show. */
const plain = ({ format, colorSpace }: VideoFrame): boolean =>
  (format === "I420" || format === "NV12") && !["pq", "hlg"].includes(colorSpace.transfer ?? "");

function newPlate(frame: VideoFrame, width: number, height: number): Plate {
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width, height });
  const ctx = canvas.getContext("2d", { alpha: false, willReadFrequently: true })!;
  return { frame, canvas, ctx, pixels: new ImageData(width, height) };
}

/**
 * Frames in main memory, in the form that is drawn fastest. Drawn as they are, each would be converted into new
 * memory, which takes several times as long as encoding it.
 */
export async function drawable(
  source: FrameSource,
  frame: VideoFrame | null,
): Promise<VideoFrame | HTMLCanvasElement | null> {
  if (!frame || !plain(frame)) return frame;
  const { width, height } = frame.visibleRect!;
  const old = plates.get(source);
  if (old?.frame === frame) return old.canvas;
  const fits = old?.canvas.width === width && old.canvas.height === height;
  const plate = fits ? old : newPlate(frame, width, height);
  try {
    await frame.copyTo(plate.pixels.data, { format: "RGBA" });
  } catch {
    return frame;
  }
  plate.ctx.putImageData(plate.pixels, 0, 0);
  plate.frame = frame;
  plates.set(source, plate);
  return plate.canvas;
}
