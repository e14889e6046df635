import { App } from "../../../core/app";
import type { Box } from "../../../core/box";
import type { Layer } from "../../../core/records";
import { Viewer } from "../../../panels/viewer/api";
import type { PixelSelection, SelectionOp } from "../selection-api";
import { boxIn, combineInto } from "./masks/mask";
import { sizeOf, supported } from "./target";

/** The current selection of pixels. It belongs to the state of the interface, and is never stored in the document. */
export const selectionState: {
  selection: PixelSelection | null;
  /** Increases with each change of the selection. */
  version: number;
  /** Identifies the project in which the pixels were selected. Another project may have a layer with the same id. */
  mark: symbol | null;
  /** Whether a stroke of a selection tool is changing the selection. */
  stroking: boolean;
} = { selection: null, version: 0, mark: null, stroking: false };

const whole = ({ w, h }: { w: number; h: number }): Box => ({ x0: 0, y0: 0, x1: w, y1: h });

/**
 * Replaces the selection of pixels. A mask without selected pixels removes the selection. All selected pixels must
 * lie inside `within`.
 */
export function select(next: Omit<PixelSelection, "bbox"> | null, within = next && whole(next)): void {
  const bbox = next && boxIn(next.mask, next.w, within!);
  selectionState.selection = bbox ? { ...next!, bbox } : null;
  selectionState.mark = App.project.mark;
  selectionState.version++;
  App.emit("pixelsel:changed", { has: selectionState.selection !== null });
  Viewer.drawOverlay();
}

/**
 * Returns the selection of pixels if it belongs to this layer and the layer still has the same size, otherwise null.
 */
export function selectionOn(layer: Layer): PixelSelection | null {
  const { selection } = selectionState;
  const { w, h } = sizeOf(layer);
  return selection?.layerId === layer.id && selection.w === w && selection.h === h ? selection : null;
}

/**
 * Replaces, extends or reduces the selection by a new mask of the layer. Subtracting has no effect if nothing is
 * selected on the layer.
 */
export function combine(layer: Layer, mask: Uint8Array, op: SelectionOp): void {
  const old = selectionOn(layer);
  if (op !== "replace" && old) {
    combineInto(old.mask, mask, op);
    select(old);
  } else if (op !== "sub") {
    select({ layerId: layer.id, ...sizeOf(layer), mask });
  }
}

/** Removes the selection of pixels, without an undo step, if its layer was deleted, converted or resized. */
function dropInvalidSelection(): void {
  const { selection, mark } = selectionState;
  if (!selection) return;
  const layer = mark === App.project.mark ? App.findLayer(selection.layerId) : null;
  if (!layer || !supported(layer) || !selectionOn(layer)) select(null);
}

App.on("project:changed", dropInvalidSelection);
// A stroke beyond the drawing's edge may have enlarged the drawing. The selection is then removed, because its size
// no longer fits.
App.on("layer:pixels", dropInvalidSelection);
App.on("comp:changed", () => Viewer.drawOverlay());
