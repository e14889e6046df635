import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { FrameStep } from "../../../engine/frame-step/api";
import { Renderer } from "../../../engine/renderer/api";
import { isEndlessPicture } from "../../../engine/svg/check";
import { Project } from "../../../model/project/api";
import type { SaveSource } from "../library-api";
import { stillTime } from "./capture";

const THUMBNAIL_SIDE_PX = 160;
/**
 * A thumbnail shows only the painted part of a picture. To find this part quickly, only about this many pixels are
 * checked along the picture's longer side.
 */
const MAX_SAMPLES_PER_SIDE = 800;
const MAX_INVISIBLE_ALPHA = 8;

interface Area {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** Returns the area that contains all visible pixels; the whole canvas if it is empty. */
function contentOf(canvas: HTMLCanvasElement): Area {
  const { width, height } = canvas;
  const { data } = canvas.getContext("2d")!.getImageData(0, 0, width, height);
  const step = Math.max(1, Math.floor(Math.max(width, height) / MAX_SAMPLES_PER_SIDE));
  let [x0, y0, x1, y1] = [width, height, -1, -1];
  for (let y = 0; y < height; y += step) {
    for (let x = 0; x < width; x += step) {
      if (data[(y * width + x) * 4 + 3]! <= MAX_INVISIBLE_ALPHA) continue;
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

/** Returns a thumbnail as a data URL. */
function shrink(source: CanvasImageSource, { x, y, w, h }: Area): string {
  const scale = Math.min(1, THUMBNAIL_SIDE_PX / Math.max(w, h, 1));
  const side = (length: number) => Math.max(1, Math.round(length * scale));
  const canvas = util.h("canvas", { width: side(w), height: side(h) });
  const ctx = canvas.getContext("2d")!;
  ctx.imageSmoothingQuality = "high";
  ctx.drawImage(source, x, y, w, h, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL("image/png");
}

/** Returns a thumbnail of a picture file as a data URL; an empty string if the file can't be read. */
export async function thumbOfFile(file: Blob | undefined): Promise<string> {
  if (!file || (await isEndlessPicture(file))) return "";
  const image = new Image();
  image.src = URL.createObjectURL(file);
  try {
    // An image element also decodes SVG files, unlike `createImageBitmap`.
    await image.decode();
    return shrink(image, { x: 0, y: 0, w: image.naturalWidth, h: image.naturalHeight });
  } catch {
    return "";
  } finally {
    URL.revokeObjectURL(image.src);
  }
}

/** Draws only the given layers, as they look in the open composition at the time `t`. */
async function pictureOfLayers(ids: ReadonlySet<string>, t: number): Promise<HTMLCanvasElement> {
  const { openId } = App.project;
  const chosen = () => (Project.getCompData(openId)?.layers ?? []).filter(({ id }) => ids.has(id));
  await FrameStep.settle(null, { layers: chosen(), t });
  const { comp } = Project.getCompData(openId) ?? App.project;
  const size = { width: Math.round(comp.width), height: Math.round(comp.height) };
  const canvas = util.h("canvas", size);
  Renderer.renderComp(canvas.getContext("2d")!, comp, chosen(), t, { transparent: true });
  return canvas;
}

/**
 * Returns the thumbnail of a character. Errors give an empty thumbnail, so that the character can be saved in any
 * case.
 */
export async function thumbnail(source: SaveSource): Promise<string> {
  try {
    const { kind, compId, layers = [] } = source;
    const picture =
      kind === "comp"
        ? await FrameStep.frameOf(compId!, stillTime(source), { transparent: true, whole: true })
        : await pictureOfLayers(new Set(layers.map(({ id }) => id)), stillTime(source));
    return picture ? shrink(picture, contentOf(picture)) : "";
  } catch (error) {
    console.error("[Thư viện]", error);
    return "";
  }
}
