import { App } from "../../../core/app";
import { invMat, mulMat, type Point } from "../../../core/geometry";
import type { Layer, Matrix } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { layerForCommands, selectShown } from "../../../layers/drawing/target";
import { shownClip } from "../../../model/moment";
import { UI } from "../../../ui/api";
import { pictureOf } from "./source";

const TYPES = ["image", "drawing", "video"];

export const supported = (layer: Layer | null | undefined): layer is Layer =>
  Boolean(layer && TYPES.includes(layer.type));

export const NOT_LOADED = "Ảnh của lớp chưa tải xong";
export const NOT_SHOWN = "Chọn một lớp ẢNH, lớp VẼ hoặc VIDEO (đang hiện tại đầu phát) để tạo vùng chọn";

/** Returns the size in pixels of the layer's own picture, before the layer is scaled. */
export function sizeOf(layer: Layer): { w: number; h: number } {
  const { w, h } = Renderer.layerSize(layer, App.state.time);
  return { w: Math.max(1, Math.round(w)), h: Math.max(1, Math.round(h)) };
}

/** Returns the matrix that converts points of the composition into pixels of the layer's picture, at the playhead. */
export function compToBmp(layer: Layer): Matrix {
  const { w, h } = sizeOf(layer);
  const inverse = invMat(Renderer.worldMatrix(layer, App.state.time));
  return mulMat([1, 0, 0, 1, w / 2, h / 2], inverse);
}

/**
 * Returns the layer on which the user can select pixels: the selected layer, or the clip that the user sees in its place
 * at the playhead, or else the layer at the given point. Selects this layer if it isn't selected yet. Never returns a
 * layer that the user can't see now.
 */
export function targetLayer(point?: Point): Layer | null {
  const selected = layerForCommands();
  const shown = supported(selected) ? shownClip(selected) : null;
  if (shown && shown === selected) return shown;
  const found = [shown, point && Renderer.hitTest(point.x, point.y, App.state.time)].find(supported);
  if (!found) return null;
  selectShown(found);
  return found;
}

/**
 * Returns the layer on which the user can select pixels. If its picture isn't ready or there is no such layer, tells
 * the user why and returns null.
 */
export function needTarget(point: Point): Layer | null {
  const layer = targetLayer(point);
  if (layer && pictureOf(layer)) return layer;
  UI.toast(layer ? NOT_LOADED : NOT_SHOWN, "warn");
  return null;
}
