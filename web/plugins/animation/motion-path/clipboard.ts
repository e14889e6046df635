import { App } from "../../../core/app";
import { angle, at, invMat, transformDirection } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { UI } from "../../../ui/api";
import { Motion, type MotionApi, type PathClip, type PathPolyline } from "../motion-path-api";

const MIN_LENGTH = 1e-6;
/** Duration in seconds of the movement along a pasted path, if the layer has no keyframes that determine it. */
const DEFAULT_SECONDS = 2;
/** Distance in pixels, along the path, between two position keyframes of a pasted path. */
const PIXELS_PER_KEY = 8;
const [MIN_KEYS, MAX_KEYS] = [8, 120];
const DEGREES = 180 / Math.PI;

/**
 * Returns the present shape of the copied path, and the path's transform to the composition (`wm`). If the path has
 * been deleted or another project is open, returns both as they were when the path was copied (`snap`).
 */
function currentPath({ layerId, pathId, snap, mark }: PathClip): PathClip["snap"] | null {
  const layer = mark === App.project.mark ? App.getLayer(layerId) : null;
  const path = layer && App.Masks?.editables(layer).find(({ id }) => id === pathId);
  const flat = path && Anim.value(layer, App.Masks!.prop(path, "path"), App.state.time);
  if (!Array.isArray(flat)) return snap ?? null;
  return { flat, wm: App.Masks!.matrix(layer!, path!, App.state.time) };
}

/** Returns the path that the user has copied, in its current shape, or a message why it can't be pasted. */
function copiedLine(): PathPolyline | string {
  const { clip } = Motion;
  if (!clip) return "Chưa sao chép đường dẫn nào";
  const current = currentPath(clip);
  if (!current) return "Đường nguồn không còn tồn tại";
  const line = Motion.polyline(current.flat, clip.closed, current.wm);
  return line && line.len >= MIN_LENGTH ? line : "Đường dẫn quá ngắn";
}

/**
 * Returns the start and the duration of the movement along a pasted path, in seconds. If the layer already has
 * several position keyframes, the movement starts at the first and ends at the last of them.
 */
function movementSpan(layer: Layer): [start: number, length: number] {
  const keys = Anim.sorted(layer, "pos");
  if (keys.length < 2) return [Math.max(0, App.state.time), DEFAULT_SECONDS];
  return [keys[0]!.t, keys.at(-1)!.t - keys[0]!.t];
}

function addKey(layer: Layer, prop: string, t: number, value: number | number[]): void {
  Anim.setInterp(Anim.setKey(layer, prop, t, value), "linear");
}

/** Copies paths and pastes them as position keyframes. */
export const clipboard = {
  activePath() {
    const layer = App.getSelectedLayer();
    const path = layer && (App.Masks?.getActive(layer) ?? App.Masks?.editables(layer)[0]);
    return path ? { layer, path } : null;
  },

  copyPath() {
    const active = Motion.activePath();
    if (!active) return false;
    const { layer, path } = active;
    const { time } = App.state;
    const flat = Anim.value(layer, App.Masks!.prop(path, "path"), time);
    Motion.clip = {
      layerId: layer.id,
      pathId: path.id,
      closed: path.closed !== false,
      name: `${layer.name} › ${path.name}`,
      snap: { flat: Array.isArray(flat) ? [...flat] : [], wm: App.Masks!.matrix(layer, path, time) },
      mark: App.project.mark,
    };
    App.clipKind = "path";
    UI.toast(
      `Đã sao chép đường dẫn "${Motion.clip.name}". Chọn thuộc tính Vị trí rồi Ctrl+V để dán thành keyframe.`,
    );
    return true;
  },

  pastePath(layer, { orient = false, rotOffset = 0 } = {}) {
    const line = copiedLine();
    if (typeof line === "string") {
      UI.toast(line, "warn");
      return 0;
    }
    const [start, length] = movementSpan(layer);
    const count = util.clamp(Math.round(line.len / PIXELS_PER_KEY) + 1, MIN_KEYS, MAX_KEYS);
    const inverse = invMat(Renderer.parentMatrix(layer, start));
    App.edit("Dán đường dẫn vào Vị trí", () => {
      for (const prop of orient ? ["pos", "rotation"] : ["pos"]) layer.keys[prop] = [];
      let before: number | null = null;
      for (let i = 0; i < count; i++) {
        const t = util.snapTime(start + (length * i) / (count - 1));
        // `t` is rounded to a whole frame. Use the point that the layer reaches at this rounded time. Otherwise, the
        // layer's speed would vary from keyframe to keyframe.
        const f = length ? (t - start) / length : 1;
        const { x, y, tx, ty } = Motion.sampleAt(line, f);
        addKey(layer, "pos", t, at(inverse, [x, y]));
        if (!orient) continue;
        let degrees = angle(transformDirection(inverse, [tx, ty])) * DEGREES + rotOffset;
        // Choose the equivalent angle that is nearest to the previous one, so that the layer never makes a full turn
        // backwards.
        if (before !== null) degrees += 360 * Math.round((before - degrees) / 360);
        addKey(layer, "rotation", t, degrees);
        before = degrees;
      }
    });
    Renderer.request();
    return count;
  },
} satisfies Partial<MotionApi>;
