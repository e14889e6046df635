import { App } from "../../../../core/app";
import { mulMat } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import { History } from "../../../../model/history/api";
import type { FlatPath } from "../../../../model/path/bezier";
import { Viewer } from "../../../../panels/viewer/api";
import { changedOnCanvas, now } from "../../../../tools/edited-layers";
import { UI } from "../../../../ui/api";
import { type EditablePath, Masks } from "../../masks-api";

/** Shared functions for editing vertices in the viewer. */

/** Returns the transform from the path to pixels of the viewer, at the playhead. */
export function toStage(layer: Layer, path: EditablePath): Matrix {
  return mulMat(Viewer.viewMatrix(), Masks.matrix(layer, path, now()));
}

/** Returns the path at the playhead without the effect of expressions. Edits start from this shape. */
export function pathNow(layer: Layer, path: EditablePath): FlatPath {
  const value = Anim.valueRaw(layer, Masks.prop(path, "path"), now());
  return Array.isArray(value) ? [...value] : [];
}

/**
 * Stores a new shape for a path. The number of vertices must not change. If the path is animated, this sets a
 * keyframe.
 */
export function putPath(layer: Layer, path: EditablePath, flat: FlatPath): void {
  Anim.setValue(layer, Masks.prop(path, "path"), flat, now());
  changedOnCanvas();
}

/**
 * Stores a path with another number of vertices. Keyframes can't be kept in this case. They are deleted, and the path
 * keeps its new shape.
 */
export function setTopology(layer: Layer, path: EditablePath, flat: FlatPath): void {
  const prop = Masks.prop(path, "path");
  if (Anim.hasKeys(layer, prop)) {
    layer.keys[prop] = [];
    UI.toast("Đã bỏ keyframe đường dẫn vì đổi số đỉnh", "warn");
  }
  path.path = [...flat];
  History.announce({ source: "canvas", structure: true });
  Renderer.request();
}

/** Removes a path. If it was the last one of its group in a shape layer, the group is removed too. */
export function removePath(layer: Layer, path: EditablePath): void {
  Masks.remove(layer, path.id);
  if (App.Shape?.isShape(layer)) App.Shape.pruneGroups(layer);
}
