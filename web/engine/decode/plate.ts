import type { FrameSource, Turn } from "./api";

interface Sheet {
  canvas: HTMLCanvasElement;
  ctx: CanvasRenderingContext2D;
}

/** What holds the picture of a decoder while it is drawn. */
interface Plate {
  frame: VideoFrame;
  finished: HTMLCanvasElement;
  /** The picture as it lies in the film, copied out of the decoder's memory. */
  copy?: Sheet & { pixels: ImageData };
  upright?: Sheet;
}

const plates = new WeakMap<FrameSource, Plate>();

/** Other frames lie on the graphics card, are transparent, or have colours that only the compositor can show. */
const plain = ({ format, colorSpace }: VideoFrame): boolean =>
  (format === "I420" || format === "NV12") && !["pq", "hlg"].includes(colorSpace.transfer ?? "");

/** The sheet from last time when it has that size. */
function sheet(old: Sheet | undefined, width: number, height: number, opaque: boolean): Sheet {
  if (old?.canvas.width === width && old.canvas.height === height) return old;
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width, height });
  const ctx = canvas.getContext("2d", { alpha: !opaque, willReadFrequently: opaque })!;
  return { canvas, ctx };
}

async function copied(frame: VideoFrame, old: Plate["copy"]): Promise<NonNullable<Plate["copy"]>> {
  const { width, height } = frame.visibleRect!;
  const paper = sheet(old, width, height, true);
  const pixels = paper === old ? old.pixels : new ImageData(width, height);
  await frame.copyTo(pixels.data, { format: "RGBA" });
  paper.ctx.putImageData(pixels, 0, 0);
  return { ...paper, pixels };
}

function turned(frame: VideoFrame, { copy, upright }: Partial<Plate>, { rotation, flip }: Turn): Sheet {
  const { width, height } = frame.visibleRect!;
  const lying = rotation % 180 !== 0;
  const paper = sheet(upright, lying ? height : width, lying ? width : height, copy !== undefined);
  const { canvas, ctx } = paper;
  const [cos, sin] = [
    Math.round(Math.cos((rotation * Math.PI) / 180)),
    Math.round(Math.sin((rotation * Math.PI) / 180)),
  ];
  const side = flip ? -1 : 1;
  ctx.setTransform(1, 0, 0, 1, 0, 0);
  if (!copy) ctx.clearRect(0, 0, canvas.width, canvas.height);
  ctx.setTransform(side * cos, sin, -side * sin, cos, canvas.width / 2, canvas.height / 2);
  // Each pixel keeps its colour, and drawing is twice as fast.
  ctx.imageSmoothingEnabled = false;
  ctx.drawImage(copy?.canvas ?? frame, -width / 2, -height / 2, width, height);
  return paper;
}

/**
 * The upright picture of a frame, in the form that is drawn fastest. Frames in main memory, drawn as they are, would
 * each be converted into new memory, which takes several times as long as encoding it.
 */
export async function drawable(
  source: FrameSource,
  frame: VideoFrame | null,
): Promise<VideoFrame | HTMLCanvasElement | null> {
  const { turn } = source.info;
  const upright = !turn.rotation && !turn.flip;
  if (!frame || (upright && !plain(frame))) return frame;
  const old = plates.get(source);
  if (old?.frame === frame) return old.finished;
  const copy = plain(frame) ? await copied(frame, old?.copy).catch(() => undefined) : undefined;
  if (upright) {
    if (!copy) return frame;
    plates.set(source, { frame, copy, finished: copy.canvas });
    return copy.canvas;
  }
  const paper = turned(frame, { copy, upright: old?.upright }, turn);
  plates.set(source, { frame, copy, upright: paper, finished: paper.canvas });
  return paper.canvas;
}
