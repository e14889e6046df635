import { canvasBytes, type Lack, memoryHolders } from "../../core/memory";
import { Spares } from "../../core/spares";
import type { Box } from "../mesh/mesh";
import { Renderer } from "./api";

type Ctx = CanvasRenderingContext2D;

/** Several layers as one picture, and its place on the canvas. */
export interface Sheet {
  picture: Ctx;
  box: Box;
  lack: Lack;
}

const MOST_BYTES = 1 << 27;
/** Pictures of changing sizes take each other's canvases. */
const STEP = 256;

/**
 * Fresh memory takes longer than the layers that are drawn there. Canvases of the page like the one on show: on others
 * browsers leave the edges jagged at which compositions are cut.
 */
const spares = new Spares((width, height) =>
  Object.assign(document.createElement("canvas"), { width, height }),
);
const canvasOf = ({ picture }: Sheet) => picture.canvas;

/** What lies on the canvas needs none that is larger. */
const roomFor = (length: number, whole: number): number => {
  const stepped = Math.ceil(length / STEP) * STEP;
  return length > whole ? stepped : Math.min(whole, stepped);
};

export const bytesOf = (sheets: Iterable<Sheet>): number =>
  [...new Set([...sheets].map(canvasOf))].reduce((sum, canvas) => sum + canvasBytes(canvas), 0);

export const giveBack = (sheet: Sheet): void => spares.giveBack(canvasOf(sheet));

/** Gives back those whose pictures are not among the others. */
export function giveBackUnused(sheets: readonly Sheet[], used: readonly Sheet[]): void {
  const inUse = new Set(used.map(canvasOf));
  const canvases = new Set(sheets.map(canvasOf));
  for (const canvas of canvases) if (!inUse.has(canvas)) spares.giveBack(canvas);
}

/**
 * Keeps what is drawn in a place of the canvas; null where memory doesn't suffice beside the sheets that there are, and
 * when the picture still lacks something.
 */
export function sheetOf(ctx: Ctx, box: Box, others: Iterable<Sheet>, draw: (to: Ctx) => void): Sheet | null {
  const { width, height } = ctx.canvas;
  const size = { width: roomFor(box.width, width), height: roomFor(box.height, height) };
  if (bytesOf(others) + canvasBytes(size) > MOST_BYTES) return null;
  const canvas = spares.lend(size.width, size.height);
  const picture = canvas.getContext("2d")!;
  const { a, b, c, d, e, f } = ctx.getTransform();
  picture.setTransform(a, b, c, d, e - box.left, f - box.top);
  picture.imageSmoothingQuality = ctx.imageSmoothingQuality;
  const lack = Renderer.lackOf(() => Renderer.borrowing(() => draw(picture), picture));
  if (Renderer.suffices(lack)) return { picture, box, lack };
  spares.giveBack(canvas);
  return null;
}

/** Draws it where it belongs, or beside that. */
export function paste(to: Ctx, { picture, box, lack }: Sheet, dx = 0, dy = 0): void {
  Renderer.lacks(lack);
  const { left, top, width, height } = box;
  to.save();
  to.setTransform(1, 0, 0, 1, 0, 0);
  // Pixel on pixel, which browsers only notice when they are told.
  to.imageSmoothingEnabled = false;
  to.drawImage(picture.canvas, 0, 0, width, height, left + dx, top + dy, width, height);
  to.restore();
}

memoryHolders.add({ id: "sheets", kind: "buffers", bytes: () => spares.bytes, free: () => spares.forget() });
