import { App } from "../../../../core/app";
import { invMat, mulMat } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { selectShown } from "../../../../layers/drawing/target";
import { shownClip } from "../../../../model/moment";
import { PixelSel, type PixelSelection } from "../../selection-api";
import { select } from "../state";
import { compToBmp, sizeOf, supported } from "../target";

/** Maximum difference between two positions in pixels that still count as equal. */
const EPSILON = 1e-3;

/**
 * Returns by how many pixels the pictures of two layers are shifted against each other. Returns null if they aren't
 * equally scaled and rotated.
 */
function offsetBetween(from: Layer, to: Layer): [x: number, y: number] | null {
  const [a, b, c, d, e, f] = mulMat(compToBmp(to), invMat(compToBmp(from)));
  const [x, y] = [Math.round(e), Math.round(f)];
  const errors = [a - 1, b, c, d - 1, e - x, f - y];
  return errors.every((error) => Math.abs(error) < EPSILON) ? [x, y] : null;
}

function movedMask({ mask, w, bbox }: PixelSelection, size: { w: number; h: number }, x: number, y: number) {
  const moved = new Uint8Array(size.w * size.h);
  const [x0, x1] = [Math.max(bbox.x0, -x), Math.min(bbox.x1, size.w - x)];
  const [y0, y1] = [Math.max(bbox.y0, -y), Math.min(bbox.y1, size.h - y)];
  if (x0 < x1)
    for (let row = y0; row < y1; row++)
      moved.set(mask.subarray(row * w + x0, row * w + x1), (row + y) * size.w + x0 + x);
  return moved;
}

/**
 * In an animation that is drawn frame by frame, the selection of pixels stays visible while the user steps to the next
 * drawing of the row. Moves the selection to this drawing, so that commands such as Delete change what the user sees.
 */
export function followPlayhead(): void {
  const selection = PixelSel.get();
  const layer = PixelSel.layer();
  const next = layer && shownClip(layer);
  if (!selection || !next || next === layer || !supported(next)) return;
  const offset = offsetBetween(layer, next);
  if (!offset) return;
  const size = sizeOf(next);
  const isSelected = App.state.selection.includes(layer.id);
  select({ layerId: next.id, ...size, mask: movedMask(selection, size, ...offset) });
  if (isSelected) selectShown(next);
}
