import { type CacheDef, canvasBytes, type Lack, MemoryCache, makeRoom } from "../../core/memory";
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

/** Pictures of changing sizes take each other's canvases. */
const STEP = 256;

/**
 * Fresh memory takes longer than the layers that are drawn there. Canvases of the page like the one on show: on others
 * browsers leave the edges jagged at which compositions are cut.
 */
const spares = new Spares("sheets", (width, height) =>
  Object.assign(document.createElement("canvas"), { width, height }),
);
const canvasOf = ({ picture }: Sheet) => picture.canvas;

/** What lies on the canvas needs none that is larger. */
const roomFor = (length: number, whole: number): number => {
  const stepped = Math.ceil(length / STEP) * STEP;
  return length > whole ? stepped : Math.min(whole, stepped);
};

/** Gives the pictures back to whoever draws the next ones, but for those that are among the others. */
export function giveBack(sheets: readonly Sheet[], used: readonly Sheet[] = []): void {
  const inUse = new Set(used.map(canvasOf));
  for (const canvas of new Set(sheets.map(canvasOf))) if (!inUse.has(canvas)) spares.giveBack(canvas);
}

/** Keeps compositions as they were drawn last, with their sheets. */
export class SheetCache<Drawn> extends MemoryCache<object, Drawn> {
  constructor(
    readonly sheetsOf: (drawn: Drawn) => readonly Sheet[],
    def: Pick<CacheDef<object, Drawn>, "id" | "until">,
  ) {
    const bytes = (drawn: Drawn) =>
      [...new Set(sheetsOf(drawn).map(canvasOf))].reduce((sum, canvas) => sum + canvasBytes(canvas), 0);
    super({ ...def, kind: "buffers", bytes, free: (drawn) => giveBack(sheetsOf(drawn)) });
  }

  /** To be called again when there are other sheets. */
  hold(key: object, drawn: Drawn): void {
    const isRough = this.sheetsOf(drawn).some(({ lack }) => lack !== "nothing");
    this.keep(key, drawn, isRough ? "detail" : "nothing");
  }
}

/** Keeps what is drawn in a place of the canvas; null where there is no memory for it, and when a part is still missing. */
export function sheetOf(ctx: Ctx, box: Box, draw: (to: Ctx) => void): Sheet | null {
  const { width, height } = ctx.canvas;
  const size = { width: roomFor(box.width, width), height: roomFor(box.height, height) };
  if (!makeRoom(canvasBytes(size))) return null;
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
