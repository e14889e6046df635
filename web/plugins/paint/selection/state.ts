import { App } from "../../../core/app";
import type { Box } from "../../../core/box";
import type { Layer } from "../../../core/records";
import { Viewer } from "../../../panels/viewer/api";
import type { PixelSelection, SelectionOp } from "../selection-api";
import { boxIn, combineInto } from "./masks/mask";
import { sizeOf, supported } from "./target";

/** The selection belongs to the working state, never to the document. */
export const held: {
  selection: PixelSelection | null;
  /** Rises with each change. */
  version: number;
  /** The document whose layer it is: another one may have a layer of the same id. */
  mark: symbol | null;
  /** A stroke is being painted into the selection. */
  stroking: boolean;
} = { selection: null, version: 0, mark: null, stroking: false };

const whole = ({ w, h }: { w: number; h: number }): Box => ({ x0: 0, y0: 0, x1: w, y1: h });

/** Makes a selection the one there is; without any selected pixel there is none. `within` is known to hold them all. */
export function select(next: Omit<PixelSelection, "bbox"> | null, within = next && whole(next)): void {
  const bbox = next && boxIn(next.mask, next.w, within!);
  held.selection = bbox ? { ...next!, bbox } : null;
  held.mark = App.project.mark;
  held.version++;
  App.emit("pixelsel:changed", { has: held.selection !== null });
  Viewer.drawOverlay();
}

/** The selection, when it lies on that layer as large as the layer is now. */
export function selectionOn(layer: Layer): PixelSelection | null {
  const { selection } = held;
  const { w, h } = sizeOf(layer);
  return selection?.layerId === layer.id && selection.w === w && selection.h === h ? selection : null;
}

/** Combines a new mask of the layer with the selection. Nothing can be taken away from what is not selected there. */
export function combine(layer: Layer, mask: Uint8Array, op: SelectionOp): void {
  const old = selectionOn(layer);
  if (op !== "replace" && old) {
    combineInto(old.mask, mask, op);
    select(old);
  } else if (op !== "sub") {
    select({ layerId: layer.id, ...sizeOf(layer), mask });
  }
}

/** The layer may vanish, become something else or get another size: its selection then goes without a step. */
function follow(): void {
  const { selection, mark } = held;
  if (!selection) return;
  const layer = mark === App.project.mark ? App.findLayer(selection.layerId) : null;
  if (!layer || !supported(layer) || !selectionOn(layer)) select(null);
}

App.on("project:changed", follow);
// A stroke beyond the edge of a drawing has made it larger.
App.on("layer:pixels", follow);
App.on("comp:changed", () => Viewer.drawOverlay());
