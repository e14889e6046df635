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

/** What everything that edits vertices on the picture shares. */

/** From the path's coordinates to stage pixels, at the playhead. */
export function toStage(layer: Layer, path: EditablePath): Matrix {
  return mulMat(Viewer.viewMatrix(), Masks.matrix(layer, path, now()));
}

/** The path at the playhead without its expression: what an edit starts from. */
export function pathNow(layer: Layer, path: EditablePath): FlatPath {
  const value = Anim.valueRaw(layer, Masks.prop(path, "path"), now());
  return Array.isArray(value) ? [...value] : [];
}

/** Writes a path with as many vertices as before: a keyframe where the path has some. */
export function putPath(layer: Layer, path: EditablePath, flat: FlatPath): void {
  Anim.setValue(layer, Masks.prop(path, "path"), flat, now());
  changedOnCanvas();
}

/**
 * Writes a path with another number of vertices. Keyframes can't be mixed with it: they go, and the shape stays as
 * it is seen now.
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

/** Removes a path and, with the last one, its group of a shape layer. */
export function removePath(layer: Layer, path: EditablePath): void {
  Masks.remove(layer, path.id);
  if (layer.type === "shape") App.Shape?.pruneGroups(layer);
}
