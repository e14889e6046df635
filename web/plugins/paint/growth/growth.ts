import { App } from "../../../core/app";
import { type Bitmap, cropOf, penOf, requireMemory } from "../../../core/bitmap";
import { type Box, boxAt } from "../../../core/box";
import type { Point } from "../../../core/geometry";
import type { Layer, LayerRuntime } from "../../../core/records";
import { spares } from "../../../core/spares";
import { util } from "../../../core/util";
import { Draw, type PaintEdit } from "../../../layers/drawing/api";
import { frameMove } from "../../../layers/drawing/frame";
import { copyCachedPaintBox } from "../../../layers/drawing/paint";
import type { HistoryEntry } from "../../../model/history/api";
import { History } from "../../../model/history/api";
import { documentStep } from "../../../model/history/steps";
import { Project, type ProjectSnapshot } from "../../../model/project/api";
import { frameAround, MARGIN, type WideFrame } from "./frame";

/** Margin in pixels that is added around a stroke when the stroke enlarges the drawing. */
const STROKE_MARGIN_PX = 24;

const sizeOf = ({ width: w, height: h }: Bitmap) => ({ w, h });

function setFrame(layer: Layer, from: Bitmap, to: Bitmap, x: number, y: number): void {
  layer.rt.canvas = to;
  Draw.moveFrame(layer, frameMove(sizeOf(from), sizeOf(to), x, y));
  Object.assign(layer.data, sizeOf(to));
}

/**
 * Returns points around the composition, with a margin, converted to pixels of the layer's bitmap. Pins may have bent the
 * bitmap, so the corners alone don't tell how far the composition reaches.
 */
function edgePoints(layer: Layer): Point[] {
  const { comp } = App.project;
  const [xs, ys] = [comp.width, comp.height].map((side) => [-MARGIN, side / 2, side + MARGIN]);
  return xs!.flatMap((x) => ys!.map((y) => Draw.toLocal(layer, x, y)));
}

/**
 * Returns the size of a bitmap on which the whole composition can be painted. Returns null if the layer's bitmap
 * can't be enlarged or is large enough.
 */
function enlargedFrame(layer: Layer): WideFrame | null {
  const { canvas } = layer.rt;
  if (!canvas || layer.locked || layer.alphaLock || Draw.needsFixedSize(layer)) return null;
  return frameAround(canvas, edgePoints(layer), Draw.MAX_SIDE);
}

/**
 * Returns the area in which the user can paint, in pixels of the drawing's bitmap. This area is larger than the
 * bitmap, because strokes beyond the edge enlarge the bitmap. Returns null if the bitmap can't or needn't be
 * enlarged.
 */
export function paintableBox(layer: Layer): Box | null {
  const frame = enlargedFrame(layer);
  return frame && { x0: -frame.x, y0: -frame.y, x1: frame.w - frame.x, y1: frame.h - frame.y };
}

/**
 * Copies a layer's runtime data before an edit changes them, because earlier undo steps still refer to the old data.
 */
function copyRuntime(rt: LayerRuntime): LayerRuntime {
  const copy = { ...rt, encoded: undefined };
  if (copy.strokeLog) copy.strokeLog = [...copy.strokeLog];
  return copy;
}

/** Creates the undo step of an edit that has replaced the layer's bitmap by a larger one. `old`: the smaller bitmap. */
function grownStep(label: string, { id }: Layer, old: Bitmap, before: ProjectSnapshot): HistoryEntry {
  const own = documentStep(`${label} (nới khung lớp vẽ)`, null, before, Project.snapshot());
  return Object.assign(own, { pixLayer: id, _bytes: 4 * old.width * old.height });
}

/**
 * Returns the box for an enlarged bitmap. It contains the old bitmap and the stroke with a margin, but stays within
 * `room`, the largest possible box.
 */
function grownFrame(old: Box, { x0, y0, x1, y1 }: Box, room: Box): Box {
  return {
    x0: Math.max(room.x0, Math.min(old.x0, Math.floor(x0 - STROKE_MARGIN_PX))),
    y0: Math.max(room.y0, Math.min(old.y0, Math.floor(y0 - STROKE_MARGIN_PX))),
    x1: Math.min(room.x1, Math.max(old.x1, Math.ceil(x1 + STROKE_MARGIN_PX))),
    y1: Math.min(room.y1, Math.max(old.y1, Math.ceil(y1 + STROKE_MARGIN_PX))),
  };
}

const isInside = (box: Box, { x0, y0, x1, y1 }: Box): boolean =>
  box.x0 >= x0 && box.y0 >= y0 && box.x1 <= x1 && box.y1 <= y1;

/**
 * If the stroke extends beyond the layer's bitmap, enlarges the bitmap; otherwise returns null. Call the returned
 * function with the stroke's undo step. It returns the step to use instead, which also restores the old bitmap.
 */
export function widen(edit: PaintEdit, box: Box): ((step: HistoryEntry) => HistoryEntry) | null {
  const { layer, canvas, room } = edit;
  const old = { x0: 0, y0: 0, x1: canvas.width, y1: canvas.height };
  if (isInside(box, old)) return null;
  const before = Project.snapshot();
  const { x0, y0, x1, y1 } = grownFrame(old, box, room);
  const grown = cropOf(canvas, x0, y0, x1 - x0, y1 - y0);
  copyCachedPaintBox(canvas, grown, -x0, -y0);
  layer.rt.stroke = null;
  layer.rt = copyRuntime(layer.rt);
  setFrame(layer, canvas, grown, -x0, -y0);
  Object.assign(edit, { canvas: grown, ctx: penOf(grown), shift: { x: x0, y: y0 } });
  return ({ label }) => {
    History.announce({ source: "draw-grow" });
    return grownStep(label, layer, canvas, before);
  };
}

/** Lets the user paint beyond the edge of a drawing. During such an edit, the layer has a larger, temporary bitmap. */
export class Growth {
  readonly #old: Bitmap;
  /**
   * Copy of the layer's data before the edit. The temporary bitmap needs other values, for example for the anchor.
   * After the edit, this copy restores the old values, because converting them back would cause rounding errors.
   */
  readonly #record: Omit<Layer, "rt">;

  private constructor(
    layer: Layer,
    readonly wide: Bitmap,
    readonly frame: WideFrame,
  ) {
    const { rt, ...record } = layer;
    this.#old = rt.canvas!;
    this.#record = util.clone(record);
    rt.settled = { ...this.#record, rt: { ...rt } };
    const pen = penOf(wide);
    pen.globalCompositeOperation = "copy";
    pen.drawImage(this.#old, frame.x, frame.y);
    pen.globalCompositeOperation = "source-over";
    setFrame(layer, this.#old, wide, frame.x, frame.y);
    const { w, h } = sizeOf(this.#old);
    rt.frame = { w, h, cx: frame.x + (w - frame.w) / 2, cy: frame.y + (h - frame.h) / 2 };
  }

  /**
   * Gives the layer a larger, temporary bitmap. Returns null if the layer's bitmap can't be enlarged or already
   * covers the composition.
   */
  static begin(layer: Layer): Growth | null {
    const frame = enlargedFrame(layer);
    if (!frame) return null;
    const wide = spares.lend(frame.w, frame.h);
    requireMemory(penOf(wide));
    return new Growth(layer, wide, frame);
  }

  /**
   * Gives the layer its original bitmap back instead of the larger, temporary one. Paint inside the box `painted` is
   * copied to the original bitmap. Null copies nothing, and undefined copies everything.
   */
  putBack(layer: Layer, painted?: Box | null): void {
    const { x, y, w, h } = this.frame;
    if (painted !== null) {
      const { x0, y0, x1, y1 } = painted ?? { x0: 0, y0: 0, x1: w, y1: h };
      const pen = penOf(this.#old);
      pen.save();
      pen.resetTransform();
      pen.beginPath();
      pen.rect(x0 - x, y0 - y, x1 - x0, y1 - y0);
      pen.clip();
      pen.globalCompositeOperation = "copy";
      pen.drawImage(this.wide, -x, -y);
      pen.restore();
    }
    for (const key of Object.keys(layer)) {
      if (key !== "rt" && !(key in this.#record)) delete layer[key as never];
    }
    Object.assign(layer, this.#record);
    layer.rt.canvas = this.#old;
    delete layer.rt.frame;
    delete layer.rt.settled;
    const back = frameMove({ w, h }, sizeOf(this.#old), -x, -y);
    Draw.moveFrame(layer, back, true);
    spares.giveBack(this.wide);
    // During the edit, panels may have shown the size of the temporary bitmap, so they must be updated.
    History.announce({ source: "draw-grow" });
  }

  end(edit: PaintEdit, step: HistoryEntry): HistoryEntry | void {
    const { layer, box } = edit;
    const { x, y, w, h } = this.frame;
    const { width, height } = this.#old;
    const old = { x0: x, y0: y, x1: x + width, y1: y + height };
    if (!box || isInside(box, old)) {
      const { rect } = step;
      this.putBack(layer, rect && boxAt(rect));
      edit.shift = { x, y };
      if (rect) Object.assign(rect, { x: rect.x - x, y: rect.y - y });
      return undefined;
    }
    const { x0, y0, x1, y1 } = grownFrame(old, box, { x0: 0, y0: 0, x1: w, y1: h });
    const grown = cropOf(this.wide, x0, y0, x1 - x0, y1 - y0);
    this.putBack(layer, null);
    const before = Project.snapshot();
    layer.rt = copyRuntime(layer.rt);
    setFrame(layer, this.#old, grown, x - x0, y - y0);
    edit.shift = { x: x0, y: y0 };
    return grownStep(step.label, layer, this.#old, before);
  }
}
