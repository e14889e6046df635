import { App } from "../../../../core/app";
import { type Bitmap, penOf } from "../../../../core/bitmap";
import { around, type Box, union, wholePixels } from "../../../../core/box";
import type { Point } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { Draw } from "../../../../layers/drawing/api";
import { History } from "../../../../model/history/api";
import { finishFirst } from "../../../../ui/input-order";
import type { SelectionOp, SelectionSnapshot } from "../../selection-api";
import { refineOpts } from "../make";
import { isLarge, refineInWorker } from "../masks/away";
import { quickDab, REACH_RADII } from "../masks/quick-dab";
import { refineMask } from "../masks/refine";
import { pixelsOf } from "../source";
import { select, selectionOn, selectionState } from "../state";
import { opLabel, record, restore, takeSnapshot } from "../steps";
import { needTarget, sizeOf } from "../target";

/**
 * The pointer must move at least this far before the quick selection tool selects more pixels. The unit is the
 * brush's radius.
 */
const MIN_MOVEMENT_RADII = 0.4;
/**
 * Long pointer movements are divided into steps of at least this length, and pixels are selected at each step. The
 * unit is the brush's radius.
 */
const STEP_RADII = 0.5;
const MIN_TOLERANCE = 4;
const DEFAULT_TOLERANCE = 32;

/**
 * A stroke of the quick selection tool. If the stroke makes a new selection, the old one stays until the first pixel
 * is selected.
 */
export class QuickStroke {
  readonly #before: SelectionSnapshot | null = takeSnapshot();
  readonly #mask: Uint8Array;
  readonly #radius: number;
  #last: Point | null = null;

  private constructor(
    readonly layer: Layer,
    readonly pixels: Bitmap,
    readonly op: Exclude<SelectionOp, "replace">,
    size: number,
  ) {
    this.#mask = selectionOn(layer)?.mask ?? new Uint8Array(pixels.width * pixels.height);
    this.#radius = Math.max(1, Draw.sizeFor(layer, size) / 2);
  }

  /**
   * Starts a stroke of the quick selection tool. `size` is in pixels of the composition. Returns null if the layer
   * has no picture, or if the stroke should subtract from a selection and nothing is selected.
   */
  static begin(at: Point, op: Exclude<SelectionOp, "replace">, size: number): QuickStroke | null {
    const layer = needTarget(at);
    const pixels = layer && pixelsOf(layer, sizeOf(layer));
    if (!pixels || (op === "sub" && !selectionOn(layer))) return null;
    selectionState.stroking = true;
    return new QuickStroke(layer, pixels, op, size);
  }

  moveTo({ x, y }: Point): void {
    const to = Draw.toLocal(this.layer, x, y);
    const from = this.#last ?? to;
    const distance = Math.hypot(to.x - from.x, to.y - from.y);
    if (this.#last && distance < MIN_MOVEMENT_RADII * this.#radius) return;
    const count = Math.max(1, Math.floor(distance / (STEP_RADII * this.#radius)));
    let changed: Box | null = null;
    for (let i = 1; i <= count; i++) {
      const u = i / count;
      const box = this.#dab(from.x + (to.x - from.x) * u, from.y + (to.y - from.y) * u);
      changed = union(changed, box);
    }
    this.#last = to;
    if (changed) this.#show(changed);
  }

  #show(changed: Box): void {
    const { selection } = selectionState;
    const old = selection?.mask === this.#mask ? selection.bbox : null;
    const { width: w, height: h } = this.pixels;
    select({ layerId: this.layer.id, w, h, mask: this.#mask }, union(old, changed));
  }

  /** Applies the quick selection brush at one point. Returns the area of the mask that may have changed. */
  #dab(x: number, y: number): Box | null {
    const { width, height } = this.pixels;
    const r = this.#radius;
    const box = wholePixels(around(x, y, REACH_RADII * r), width, height);
    if (!box) return null;
    const [w, h] = [box.x1 - box.x0, box.y1 - box.y0];
    const tolerance = Math.max(MIN_TOLERANCE, Number(App.state.toolOpts.selTol) || DEFAULT_TOLERANCE);
    const picture = penOf(this.pixels).getImageData(box.x0, box.y0, w, h);
    const marks = quickDab(picture, { x: x - box.x0, y: y - box.y0, r, tolerance });
    if (!marks) return null;
    const value = this.op === "add" ? 255 : 0;
    for (let row = 0, i = 0; row < h; row++) {
      const to = (box.y0 + row) * width + box.x0;
      for (let column = 0; column < w; column++, i++) if (marks[i]) this.#mask[to + column] = value;
    }
    return box;
  }

  cancel(): void {
    selectionState.stroking = false;
    restore(this.#before);
  }

  finish(): void {
    selectionState.stroking = false;
    const options = refineOpts();
    const { selection } = selectionState;
    const needsRefining = selection?.mask === this.#mask && (options.min > 0 || options.smooth > 0);
    const refinesLater = needsRefining && isLarge(selection);
    if (needsRefining && !refinesLater) {
      const { mask, w, h } = selection;
      select({ ...selection, mask: refineMask(mask, w, h, options.min, options.smooth) });
    }
    const step = record(opLabel("Chọn nhanh", this.op === "sub" ? "sub" : "replace"), this.#before);
    if (step && refinesLater) finishFirst(this.#refineLater(step));
  }

  /**
   * Cleans up the selection mask after the stroke, as part of the stroke's undo step. If the selection has changed
   * meanwhile, the result is discarded.
   */
  async #refineLater(step: NonNullable<ReturnType<typeof record>>): Promise<void> {
    const { version } = selectionState;
    const selection = selectionState.selection!;
    const mask = await refineInWorker(selection, refineOpts());
    if (selectionState.version !== version) return;
    select({ ...selection, mask });
    const refined = takeSnapshot();
    History.chain(step, { undo() {}, redo: () => restore(refined) });
  }
}
