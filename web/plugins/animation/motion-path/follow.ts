import { App } from "../../../core/app";
import { angle, at, invMat, isMirror, plus, transformDirection } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { stateModifiers } from "../../../core/registry";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { pieceAt } from "../../../model/pieces";
import { reframed } from "../../../model/project/api";
import { Motion, type MotionApi, type MotionPathData, type PathPolyline, PROGRESS } from "../motion-path-api";

/**
 * A layer can follow the path of a layer that itself follows a path, and so on. The depth is limited, because two
 * layers might follow each other.
 */
const MAX_DEPTH = 4;
const DEGREES = 180 / Math.PI;

export const DEFAULTS: Omit<MotionPathData, "src"> = {
  on: true,
  orient: false,
  rotOffset: 0,
  offset: [0, 0],
  loop: false,
  progress: 0,
};

const follows = ({ motion }: Layer): boolean => Boolean(motion?.on && motion.src?.layerId);

/** Returns how far the layer has moved along the path that it follows, as a fraction of the path's length. */
function fractionAt(layer: Layer, t: number): number {
  const fraction = (Number(Anim.value(layer, PROGRESS, t)) || 0) / 100;
  return layer.motion?.loop ? fraction - Math.floor(fraction) : util.clamp(fraction, 0, 1);
}

/** Returns the path that the layer follows, as it is at the time `t`. Null if the layer follows no path. */
export function sourceLine({ id, motion }: Layer, t: number): PathPolyline | null {
  const layers = Renderer.curLayers();
  const sourceLayer = layers.find((one) => one.id === motion?.src?.layerId);
  const source = sourceLayer && pieceAt(sourceLayer, t, layers);
  const path = source && App.Masks?.editables(source).find((one) => one.id === motion!.src!.pathId);
  if (!source || !path || source.id === id) return null;
  const flat = Anim.value(source, App.Masks!.prop(path, "path"), t);
  if (!Array.isArray(flat)) return null;
  return Motion.polyline(flat, path.closed !== false, App.Masks!.matrix(source, path, t));
}

export const following = {
  evalAt(layer, t) {
    const line = follows(layer) ? sourceLine(layer, t) : null;
    if (!line) return null;
    const comp = Motion.sampleAt(line, fractionAt(layer, t));
    const inverse = invMat(Renderer.parentMatrix(layer, t));
    const { offset = DEFAULTS.offset } = layer.motion!;
    return {
      comp,
      pos: plus(at(inverse, [comp.x, comp.y]), offset),
      ang: angle(transformDirection(inverse, [comp.tx, comp.ty])) * DEGREES,
    };
  },
} satisfies Partial<MotionApi>;

reframed.add({
  id: "motion-path",
  run({ motion }, frame) {
    if (motion?.offset) motion.offset = transformDirection(frame, motion.offset);
    if (motion?.rotOffset && isMirror(frame)) motion.rotOffset *= -1;
  },
  moved({ motion }, by) {
    if (motion) motion.offset = plus(motion.offset ?? DEFAULTS.offset, by);
  },
});

let depth = 0;

stateModifiers.add({
  id: "motion-path",
  order: 40,
  changes: (layer) => (follows(layer) ? (layer.motion!.orient ? ["pos", "rot"] : ["pos"]) : []),
  label: (what) => `Chuyển động theo đường${what === "rot" ? " (tự xoay)" : ""}`,
  run(layer, t, state) {
    if (!follows(layer) || depth >= MAX_DEPTH) return;
    depth++;
    try {
      const followed = Motion.evalAt(layer, t);
      if (!followed) return;
      state.pos = followed.pos;
      if (layer.motion!.orient) state.rot += followed.ang + (layer.motion!.rotOffset ?? 0);
    } finally {
      depth--;
    }
  },
});
