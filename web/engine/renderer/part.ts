import { type Box, wholePixels } from "../../core/box";
import { mulMat, pointAt } from "../../core/geometry";
import type { Layer, Matrix } from "../../core/records";
import { reusableSize, Spares } from "../../core/spares";
import { Inplace } from "../../model/inplace/api";
import { MASKS_ORDER, type PictureChange, Renderer } from "./api";

type Ctx = CanvasRenderingContext2D;

/** Extra pixels around the changed area, because smoothing blends neighbouring pixels. */
const SMOOTH_EDGE = 2;
/** If more than this fraction of the picture has changed, all of it is drawn again. */
const MAX_CHANGED_SHARE = 0.5;

/**
 * Canvases for the changed part of a frame. They are opaque like the viewer's canvas, because browsers smooth letters
 * differently on transparent canvases.
 */
const canvases = new Spares("changed-pieces", (width, height) => {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  canvas.getContext("2d", { alpha: false });
  return canvas;
});

let partCanvas: HTMLCanvasElement | undefined;
let partSize = { width: 0, height: 0 };

/**
 * Returns the width and height of the used area of a canvas. When only a part of a frame is redrawn, its canvas may be
 * larger than this part.
 */
export const shownOf = ({ canvas }: Ctx) => (canvas === partCanvas ? partSize : canvas);

/**
 * Whether a changed pixel of the layer can appear anywhere in the frame. This is possible if the layer is deformed, or
 * if another module has replaced the layer's normal drawing (`isHooked`).
 */
const canPaintAnywhere = (layer: Layer, t: number): boolean =>
  Renderer.isHooked(layer) || !Renderer.isPlain(layer, t, MASKS_ORDER);

/**
 * Returns the transform from the composition being edited to the one that the viewer displays. They differ while a
 * nested composition is edited in place. Null if a layer between them may deform the picture.
 */
function toDisplayedComp(t: number): Matrix | null {
  const { st } = Inplace;
  if (!st) return [1, 0, 0, 1, 0, 0];
  const links = Inplace.resolve(st.hostId, st.chain)?.links;
  const [host] = links ?? [];
  if (!host || links!.length > 1) return null;
  const isDeformed = Renderer.within({ cur: Inplace.hostData() }, () =>
    canPaintAnywhere(host.layer, Inplace.hostTime(t)),
  );
  return isDeformed ? null : (Inplace.matrix()?.m ?? null);
}

/** Returns the area of the displayed picture that a change may have touched; null if it can be anywhere. */
function touchedArea({ layer }: PictureChange, changed: Box, t: number, scale: number): Box | null {
  const toDisplayed = canPaintAnywhere(layer, t) ? null : toDisplayedComp(t);
  if (!toDisplayed) return null;
  const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(layer, t);
  const world = mulMat(toDisplayed, Renderer.worldMatrix(layer, t));
  const xCoordinates: number[] = [];
  const ys: number[] = [];
  for (const px of [changed.x0 - 1, changed.x1 + 1]) {
    for (const py of [changed.y0 - 1, changed.y1 + 1]) {
      const { x, y } = pointAt(world, px + cx - w / 2, py + cy - h / 2);
      xCoordinates.push(x * scale);
      ys.push(y * scale);
    }
  }
  return {
    x0: Math.min(...xCoordinates),
    y0: Math.min(...ys),
    x1: Math.max(...xCoordinates),
    y1: Math.max(...ys),
  };
}

/** Draws only the part of the displayed picture that has changed. Returns false if everything must be drawn. */
export function drawPart(ctx: Ctx, change: PictureChange, t: number, scale: number): boolean {
  const changed = change.take();
  if (!changed) return true;
  const { width, height } = ctx.canvas;
  const touched = touchedArea(change, changed, t, scale);
  if (!touched) return false;
  const box = wholePixels(touched, width, height, SMOOTH_EDGE);
  if (!box) return true;
  const { x0, y0 } = box;
  const [w, h] = [box.x1 - x0, box.y1 - y0];
  if (w * h > MAX_CHANGED_SHARE * width * height) return false;
  partCanvas = canvases.lend(...reusableSize(w, h, ctx.canvas));
  partSize = { width: w, height: h };
  const partCtx = partCanvas.getContext("2d")!;
  Renderer.within({ isPiece: true }, () =>
    Renderer.borrowing(() => Renderer.render(partCtx, t, { scale, at: { x: x0, y: y0 } }), partCtx),
  );
  ctx.drawImage(partCanvas, 0, 0, w, h, x0, y0, w, h);
  canvases.giveBack(partCanvas);
  return true;
}
