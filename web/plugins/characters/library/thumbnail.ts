import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { FrameStep } from "../../../engine/frame-step/api";
import { Renderer } from "../../../engine/renderer/api";
import { Project } from "../../../model/project/api";
import type { SaveSource } from "../library-api";
import { stillTime } from "./capture";

const THUMB_SIDE = 160;
/** So many samples along the longer side find what is drawn. */
const SAMPLES = 800;
const SEEN = 8;

interface Area {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** Where the picture is not empty; all of it when there is nothing. */
function contentOf(canvas: HTMLCanvasElement): Area {
  const { width, height } = canvas;
  const { data } = canvas.getContext("2d")!.getImageData(0, 0, width, height);
  const step = Math.max(1, Math.floor(Math.max(width, height) / SAMPLES));
  let [x0, y0, x1, y1] = [width, height, -1, -1];
  for (let y = 0; y < height; y += step) {
    for (let x = 0; x < width; x += step) {
      if (data[(y * width + x) * 4 + 3]! <= SEEN) continue;
      x0 = Math.min(x0, x);
      y0 = Math.min(y0, y);
      x1 = Math.max(x1, x);
      y1 = Math.max(y1, y);
    }
  }
  if (x1 < 0) return { x: 0, y: 0, w: width, h: height };
  const [left, top] = [Math.max(0, x0 - step), Math.max(0, y0 - step)];
  return { x: left, y: top, w: Math.min(width, x1 + step) - left, h: Math.min(height, y1 + step) - top };
}

/** A picture as a data address that fits a card. */
function shrink(source: CanvasImageSource, { x, y, w, h }: Area): string {
  const scale = Math.min(1, THUMB_SIDE / Math.max(w, h, 1));
  const side = (length: number) => Math.max(1, Math.round(length * scale));
  const canvas = util.h("canvas", { width: side(w), height: side(h) });
  const ctx = canvas.getContext("2d")!;
  ctx.imageSmoothingQuality = "high";
  ctx.drawImage(source, x, y, w, h, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL("image/png");
}

/** A picture file as a data address that fits a card; nothing when it can't be read. */
export async function thumbOfFile(file: Blob | undefined): Promise<string> {
  if (!file) return "";
  const image = new Image();
  image.src = URL.createObjectURL(file);
  try {
    // Unlike a bitmap, an element also shows drawings made of lines.
    await image.decode();
    return shrink(image, { x: 0, y: 0, w: image.naturalWidth, h: image.naturalHeight });
  } catch {
    return "";
  } finally {
    URL.revokeObjectURL(image.src);
  }
}

/** The chosen layers alone, as the open composition shows them now. */
async function pictureOfLayers(ids: ReadonlySet<string>): Promise<HTMLCanvasElement> {
  const { openId } = App.project;
  const t = App.state.time;
  const chosen = () => (Project.getCompData(openId)?.layers ?? []).filter(({ id }) => ids.has(id));
  await FrameStep.settle(null, { layers: chosen(), t });
  const { comp } = Project.getCompData(openId) ?? App.project;
  const size = { width: Math.round(comp.width), height: Math.round(comp.height) };
  const canvas = util.h("canvas", size);
  Renderer.renderComp(canvas.getContext("2d")!, comp, chosen(), t, { transparent: true });
  return canvas;
}

/** What the card shows of a character; it is never worth losing the character for. */
export async function thumbnail(source: SaveSource): Promise<string> {
  try {
    const { kind, compId, layers = [] } = source;
    const picture =
      kind === "comp"
        ? await FrameStep.frameOf(compId!, stillTime(source), { transparent: true, whole: true })
        : await pictureOfLayers(new Set(layers.map(({ id }) => id)));
    return picture ? shrink(picture, contentOf(picture)) : "";
  } catch (error) {
    console.error("[Thư viện]", error);
    return "";
  }
}
