import { App } from "../../../core/app";
import { type Bitmap, cropOf, penOf } from "../../../core/bitmap";
import type { Box } from "../../../core/box";
import type { Layer, LayerRuntime } from "../../../core/records";
import { spares } from "../../../core/spares";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Draw, type PaintEdit } from "../../../layers/drawing/api";
import { frameMove } from "../../../layers/drawing/frame";
import type { HistoryEntry } from "../../../model/history/api";
import { History } from "../../../model/history/api";
import { documentStep } from "../../../model/history/steps";
import { Project } from "../../../model/project/api";
import { frameAround, MARGIN, type WideFrame } from "./frame";

/** Kept free around a stroke that makes the drawing grow. */
const PAD = 24;

const sizeOf = ({ width: w, height: h }: Bitmap) => ({ w, h });

function setFrame(layer: Layer, from: Bitmap, to: Bitmap, x: number, y: number): void {
  layer.rt.canvas = to;
  Draw.moveFrame(layer, frameMove(sizeOf(from), sizeOf(to), x, y));
  Object.assign(layer.data, sizeOf(to));
}

/** The corners of the composition, with a margin, in pixels of the layer's bitmap. */
function corners(layer: Layer, { width, height }: Bitmap) {
  const { comp } = App.project;
  return [
    [-MARGIN, -MARGIN],
    [comp.width + MARGIN, -MARGIN],
    [-MARGIN, comp.height + MARGIN],
    [comp.width + MARGIN, comp.height + MARGIN],
  ].map(([x, y]) => {
    const point = Renderer.toLocal(layer, App.state.time, x!, y!);
    return { x: point.x + width / 2, y: point.y + height / 2 };
  });
}

/** One edit on a bitmap that is larger for its time. */
export class Growth {
  readonly #old: Bitmap;
  /** The layer's record as it was; what belongs to the frame is set back exactly, without any rounding. */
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

  /** Null where the layer keeps its frame or covers the composition already. */
  static begin(layer: Layer): Growth | null {
    const { canvas } = layer.rt;
    if (!canvas || layer.locked || layer.alphaLock || Draw.keepsFrame(layer)) return null;
    const frame = frameAround(canvas, corners(layer, canvas), Draw.MAX_SIDE);
    return frame && new Growth(layer, spares.lend(frame.w, frame.h), frame);
  }

  /** The layer gets its frame back, with what was painted inside it. */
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
    // Panels have shown the layer with its frame of the meantime.
    History.announce({ source: "draw-grow" });
  }

  #isInside({ box }: PaintEdit): boolean {
    const { x, y } = this.frame;
    const { width, height } = this.#old;
    return !box || (box.x0 >= x && box.y0 >= y && box.x1 <= x + width && box.y1 <= y + height);
  }

  /** The old frame, and the stroke with some room around, as far as the wide bitmap goes. */
  #grown({ x0, y0, x1, y1 }: Box): Box {
    const { x, y, w, h } = this.frame;
    return {
      x0: Math.max(0, Math.min(x, Math.floor(x0 - PAD))),
      y0: Math.max(0, Math.min(y, Math.floor(y0 - PAD))),
      x1: Math.min(w, Math.max(x + this.#old.width, Math.ceil(x1 + PAD))),
      y1: Math.min(h, Math.max(y + this.#old.height, Math.ceil(y1 + PAD))),
    };
  }

  end(edit: PaintEdit, step: HistoryEntry): HistoryEntry | void {
    const { layer } = edit;
    const { x, y } = this.frame;
    if (this.#isInside(edit)) {
      const { rect } = step;
      this.putBack(layer, rect && { x0: rect.x, y0: rect.y, x1: rect.x + rect.w, y1: rect.y + rect.h });
      edit.shift = { x, y };
      if (rect) Object.assign(rect, { x: rect.x - x, y: rect.y - y });
      return undefined;
    }
    const { x0, y0, x1, y1 } = this.#grown(edit.box!);
    const grown = cropOf(this.wide, x0, y0, x1 - x0, y1 - y0);
    this.putBack(layer, null);
    const before = Project.snapshot();
    // A runtime part of its own: the steps before keep the one with the old bitmap.
    layer.rt = this.#runtime(layer.rt);
    setFrame(layer, this.#old, grown, x - x0, y - y0);
    edit.shift = { x: x0, y: y0 };
    const label = `${step.label} (nới khung lớp vẽ)`;
    const own = documentStep(label, null, before, Project.snapshot());
    const _bytes = 4 * this.#old.width * this.#old.height;
    return Object.assign(own, { pixLayer: layer.id, _bytes });
  }

  #runtime(rt: LayerRuntime): LayerRuntime {
    const copy = { ...rt, encoded: undefined };
    if (copy.strokeLog) copy.strokeLog = [...copy.strokeLog];
    return copy;
  }
}
