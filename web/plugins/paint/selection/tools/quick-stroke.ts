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
import { isLarge, refineAway } from "../masks/away";
import { quickDab, REACH } from "../masks/quick-dab";
import { refineMask } from "../masks/refine";
import { pixelsOf } from "../source";
import { held, select, selectionOn } from "../state";
import { opLabel, record, restore, snap } from "../steps";
import { needTarget, sizeOf } from "../target";

/** In radii: dabs nearer than that add nothing, and between further ones some are put in. */
const NEAR = 0.4;
const SPACING = 0.5;
const LEAST_TOLERANCE = 4;
const USUAL_TOLERANCE = 32;

/** One stroke of the quick selection. A new selection begins with the first pixel that it takes. */
export class QuickStroke {
  readonly #before: SelectionSnapshot | null = snap();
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

  /** `size` in composition pixels. Null where there is nothing to select, or nothing to take away from. */
  static begin(at: Point, op: Exclude<SelectionOp, "replace">, size: number): QuickStroke | null {
    const layer = needTarget(at);
    const pixels = layer && pixelsOf(layer, sizeOf(layer));
    if (!pixels || (op === "sub" && !selectionOn(layer))) return null;
    held.stroking = true;
    return new QuickStroke(layer, pixels, op, size);
  }

  moveTo({ x, y }: Point): void {
    const to = Draw.toLocal(this.layer, x, y);
    const from = this.#last ?? to;
    const way = Math.hypot(to.x - from.x, to.y - from.y);
    if (this.#last && way < NEAR * this.#radius) return;
    const count = Math.max(1, Math.floor(way / (SPACING * this.#radius)));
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
    const { selection } = held;
    const old = selection?.mask === this.#mask ? selection.bbox : null;
    const { width: w, height: h } = this.pixels;
    select({ layerId: this.layer.id, w, h, mask: this.#mask }, union(old, changed));
  }

  /** Answers the box that it may have changed. */
  #dab(x: number, y: number): Box | null {
    const { width, height } = this.pixels;
    const r = this.#radius;
    const box = wholePixels(around(x, y, REACH * r), width, height);
    if (!box) return null;
    const [w, h] = [box.x1 - box.x0, box.y1 - box.y0];
    const tolerance = Math.max(LEAST_TOLERANCE, Number(App.state.toolOpts.selTol) || USUAL_TOLERANCE);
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
    held.stroking = false;
    restore(this.#before);
  }

  finish(): void {
    held.stroking = false;
    const options = refineOpts();
    const { selection } = held;
    const refines = selection?.mask === this.#mask && (options.min > 0 || options.smooth > 0);
    const later = refines && isLarge(selection);
    if (refines && !later) {
      const { mask, w, h } = selection;
      select({ ...selection, mask: refineMask(mask, w, h, options.min, options.smooth) });
    }
    const step = record(opLabel("Chọn nhanh", this.op === "sub" ? "sub" : "replace"), this.#before);
    if (step && later) finishFirst(this.#refineLater(step));
  }

  /** The refined mask belongs to the stroke's step. Whoever has changed the selection meanwhile keeps theirs. */
  async #refineLater(step: NonNullable<ReturnType<typeof record>>): Promise<void> {
    const { version } = held;
    const selection = held.selection!;
    const mask = await refineAway(selection, refineOpts());
    if (held.version !== version) return;
    select({ ...selection, mask });
    const refined = snap();
    History.chain(step, { undo() {}, redo: () => restore(refined) });
  }
}
