import { type Box, wholePixels } from "../../core/box";
import { mulMat, pointAt } from "../../core/geometry";
import type { Layer, Matrix } from "../../core/records";
import { reusableSize, Spares } from "../../core/spares";
import { Inplace } from "../../model/inplace/api";
import { MASKS, type PictureChange, Renderer } from "./api";

type Ctx = CanvasRenderingContext2D;

/** Smoothing mixes neighbours, those of the picture and those on the canvas. */
const EDGE = 2;
/** More than this part of the picture is drawn in one go. */
const MOST = 0.5;

/** Opaque like the canvas on show, which decides how letters are smoothed. */
const canvases = new Spares("changed-pieces", (width, height) => {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  canvas.getContext("2d", { alpha: false });
  return canvas;
});

let part: HTMLCanvasElement | undefined;
let piece = { width: 0, height: 0 };

/** How much of a canvas is looked at: the one for pieces is mostly larger than its piece. */
export const shownOf = ({ canvas }: Ctx) => (canvas === part ? piece : canvas);

/** Its picture is bent, or something else may be drawn in its place. */
const isBent = (layer: Layer, t: number): boolean =>
  Renderer.isHooked(layer) || !Renderer.isPlain(layer, t, MASKS);

/** From the edited composition to the one on show; null where what is between them can bend it. */
function wayOut(t: number): Matrix | null {
  const { st } = Inplace;
  if (!st) return [1, 0, 0, 1, 0, 0];
  const links = Inplace.resolve(st.hostId, st.chain)?.links;
  const [host] = links ?? [];
  if (!host || links!.length > 1) return null;
  const bent = Renderer.within({ cur: Inplace.hostData() }, () => isBent(host.layer, Inplace.hostTime(t)));
  return bent ? null : (Inplace.matrix()?.m ?? null);
}

/** The pixels of the picture on show that the change may have touched; null where they can be anywhere. */
function boxOf({ layer }: PictureChange, changed: Box, t: number, scale: number): Box | null {
  const way = isBent(layer, t) ? null : wayOut(t);
  if (!way) return null;
  const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(layer, t);
  const world = mulMat(way, Renderer.worldMatrix(layer, t));
  const xs: number[] = [];
  const ys: number[] = [];
  for (const px of [changed.x0 - 1, changed.x1 + 1]) {
    for (const py of [changed.y0 - 1, changed.y1 + 1]) {
      const { x, y } = pointAt(world, px + cx - w / 2, py + cy - h / 2);
      xs.push(x * scale);
      ys.push(y * scale);
    }
  }
  return { x0: Math.min(...xs), y0: Math.min(...ys), x1: Math.max(...xs), y1: Math.max(...ys) };
}

/** Brings the picture on show up to date where a layer's picture has changed; false: it has to be drawn whole. */
export function drawPart(ctx: Ctx, change: PictureChange, t: number, scale: number): boolean {
  const changed = change.take();
  if (!changed) return true;
  const { width, height } = ctx.canvas;
  const touched = boxOf(change, changed, t, scale);
  if (!touched) return false;
  const box = wholePixels(touched, width, height, EDGE);
  if (!box) return true;
  const { x0, y0 } = box;
  const [w, h] = [box.x1 - x0, box.y1 - y0];
  if (w * h > MOST * width * height) return false;
  part = canvases.lend(...reusableSize(w, h, ctx.canvas));
  piece = { width: w, height: h };
  const own = part.getContext("2d")!;
  Renderer.within({ isPiece: true }, () =>
    Renderer.borrowing(() => Renderer.render(own, t, { scale, at: { x: x0, y: y0 } }), own),
  );
  ctx.drawImage(part, 0, 0, w, h, x0, y0, w, h);
  canvases.giveBack(part);
  return true;
}
