import { App } from "../../../core/app";
import { along, angle, at, invMat } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { UI } from "../../../ui/api";
import { Motion, type MotionApi, type PathClip, type PathPolyline } from "../motion-path-api";

const SHORTEST = 1e-6;
/** Seconds that the way takes when the layer's keyframes don't say. */
const USUAL = 2;
/** So many pixels of the path have a key. */
const PIXELS = 8;
const [FEWEST, MOST] = [8, 120];
const DEGREES = 180 / Math.PI;

/** The copied path as it is now, else as it was; null when nothing is left of it. */
function current({ layerId, pathId, snap, mark }: PathClip): PathClip["snap"] | null {
  const layer = mark === App.project.mark ? App.getLayer(layerId) : null;
  const path = layer && App.Masks?.editables(layer).find(({ id }) => id === pathId);
  const flat = path && Anim.value(layer, App.Masks!.prop(path, "path"), App.state.time);
  if (!Array.isArray(flat)) return snap ?? null;
  return { flat, wm: App.Masks!.matrix(layer!, path!, App.state.time) };
}

/** What is copied, or why it can't be pasted. */
function copiedLine(): PathPolyline | string {
  const { clip } = Motion;
  if (!clip) return "Chưa sao chép đường dẫn nào";
  const now = current(clip);
  if (!now) return "Đường nguồn không còn tồn tại";
  const line = Motion.polyline(now.flat, clip.closed, now.wm);
  return line && line.len >= SHORTEST ? line : "Đường dẫn quá ngắn";
}

/** The time that the way along the path takes. */
function spanOf(layer: Layer): [start: number, length: number] {
  const keys = Anim.sorted(layer, "pos");
  if (keys.length < 2) return [Math.max(0, App.state.time), USUAL];
  return [keys[0]!.t, keys.at(-1)!.t - keys[0]!.t];
}

function write(layer: Layer, prop: string, t: number, value: number | number[]): void {
  Anim.setInterp(Anim.setKey(layer, prop, t, value), "linear");
}

/** Paths as keyframes of a position. */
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
    const [start, length] = spanOf(layer);
    const count = util.clamp(Math.round(line.len / PIXELS) + 1, FEWEST, MOST);
    const inverse = invMat(Renderer.parentMatrix(layer, start));
    App.edit("Dán đường dẫn vào Vị trí", () => {
      for (const prop of orient ? ["pos", "rotation"] : ["pos"]) layer.keys[prop] = [];
      let before: number | null = null;
      for (let i = 0; i < count; i++) {
        const t = util.snapTime(start + (length * i) / (count - 1));
        // The place at that frame: that of another time would make an even movement judder.
        const f = length ? (t - start) / length : 1;
        const { x, y, tx, ty } = Motion.sampleAt(line, f);
        write(layer, "pos", t, at(inverse, [x, y]));
        if (!orient) continue;
        let degrees = angle(along(inverse, [tx, ty])) * DEGREES + rotOffset;
        // Where the path winds on, the layer does not turn back by a whole round.
        if (before !== null) degrees += 360 * Math.round((before - degrees) / 360);
        write(layer, "rotation", t, degrees);
        before = degrees;
      }
    });
    Renderer.request();
    return count;
  },
} satisfies Partial<MotionApi>;
