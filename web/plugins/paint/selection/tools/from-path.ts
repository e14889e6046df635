import { App } from "../../../../core/app";
import type { Point } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import { type FlatPath, flat, transformed, vertexCount } from "../../../../model/path/bezier";
import { Project } from "../../../../model/project/api";
import { UI } from "../../../../ui/api";
import type { EditablePath } from "../../../shapes/masks-api";
import { PixelSel, type PixelSelApi, type SelectionOp } from "../../selection-api";
import { pathCenter } from "../make";
import { opLabel, step } from "../steps";
import { supported } from "../target";
import { MIN_AREA_VERTICES } from "./pen";

const LABEL = "Bút → vùng chọn";

/** The path that the user is editing with the pen tool. */
interface PenToolPath {
  layer: Layer;
  path: EditablePath;
  /** The shape of the path at the playhead, in coordinates of the composition. */
  flat: FlatPath;
  /** Whether the path belongs to a shape layer. Otherwise, it is a mask. */
  shape: boolean;
}

function penToolPath(): PenToolPath | null {
  const { Masks } = App;
  const layer = App.getSelectedLayer();
  const path = Masks?.getActive(layer);
  if (!Masks || !layer || !path) return null;
  const t = App.state.time;
  const keyed = Anim.valueRaw(layer, Masks.prop(path, "path"), t);
  const value = Array.isArray(keyed) ? keyed : path.path;
  if (vertexCount(value) < MIN_AREA_VERTICES) return null;
  const pathInComp = transformed(value, Masks.matrix(layer, path, t));
  return { layer, path, flat: pathInComp, shape: Masks.isShapePath(layer, path) };
}

export function canPath(): boolean {
  if (App.state.tool === "selpen") return PixelSel.penPath().pts.length >= MIN_AREA_VERTICES;
  return App.state.tool === "pen" && penToolPath() !== null;
}

const activeNow = (layer: Layer) => Renderer.isActive(layer, App.state.time);

/** Returns the topmost layer whose bounding box contains the point, even if the layer is locked. */
function layerUnder({ x, y }: Point, skip: Layer): Layer | null {
  const t = App.state.time;
  const containsPoint = (layer: Layer) => {
    const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(layer, t);
    const at = Renderer.toLocal(layer, t, x, y);
    return Math.abs(at.x - cx) <= w / 2 && Math.abs(at.y - cy) <= h / 2;
  };
  const canBeTarget = (layer: Layer) =>
    layer !== skip && supported(layer) && layer.visible && activeNow(layer);
  return App.project.layers.find((layer) => canBeTarget(layer) && containsPoint(layer)) ?? null;
}

function targetOf({ layer, flat: path, shape }: PenToolPath): Layer | null {
  if (!shape && supported(layer)) return layer;
  const selected = App.getSelectedLayers().find(
    (other) => other !== layer && supported(other) && activeNow(other),
  );
  return selected ?? layerUnder(pathCenter(path), layer);
}

/**
 * Deletes the pen tool's path after it was converted into a selection. A shape layer that becomes empty is deleted
 * too.
 */
function removePath({ layer: { id }, path, shape }: PenToolPath): void {
  App.edit(LABEL, () => {
    const layer = App.getLayer(id);
    if (!layer) return;
    App.Masks?.remove(layer, path.id);
    if (shape && !App.Shape?.ensure(layer).paths.length) Project.removeLayers([id]);
  });
}

function fromPenTool(op: SelectionOp): boolean {
  const found = penToolPath();
  const target = found && targetOf(found);
  if (!target) {
    const reason = found
      ? "Không có lớp ảnh / vẽ / video dưới đường Bút để tạo vùng chọn"
      : "Chọn / vẽ một đường Bút (ít nhất 3 đỉnh) trước";
    UI.toast(reason, "warn");
    return false;
  }
  return step(opLabel(LABEL, op), () => {
    if (!PixelSel.pathSelect(found.flat, op, target)) return false;
    removePath(found);
    App.Masks?.setActive(null, null);
    if (App.getLayer(target.id)) App.setSelection([target.id]);
    Renderer.request();
    return true;
  });
}

function fromSelectionPen(op: SelectionOp): boolean {
  const { pts } = PixelSel.penPath();
  if (pts.length < MIN_AREA_VERTICES) {
    UI.toast("Vẽ ít nhất 3 đỉnh bằng Bút chọn vùng trước", "warn");
    return false;
  }
  const done = PixelSel.pathSelect(flat(pts), op);
  if (done) PixelSel.penClear();
  return done;
}

export const conversion = {
  pathToSelection: (op) => (App.state.tool === "selpen" ? fromSelectionPen(op) : fromPenTool(op)),
} satisfies Partial<PixelSelApi>;
