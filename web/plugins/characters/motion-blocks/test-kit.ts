import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { clip } from "../../../model/test-kit";
import { finding } from "../auto-rig/find";
import { vocabulary } from "../auto-rig/parts";
import { motions } from "../auto-rig/ready-motions";
import { type CharHandle, CharRig, type MotionOptions, type PartName } from "../auto-rig-api";
import ".";

Object.assign(CharRig, vocabulary, finding, motions);
/** Layers are drawn as their keyframes say. */
const layerState = (layer: Layer, t: number) => ({
  pos: Anim.valueRaw(layer, "pos", t),
  rot: Anim.valueRaw(layer, "rotation", t),
});
Object.assign(Renderer, { layerState });

const PARTS: PartName[] = ["hong", "than", "dau", "tay_tren_L", "tay_duoi_L", "tay_tren_R", "tay_duoi_R"];

/** Creates a character whose upper arm is rotated by 10°, in the open composition or in one that a layer shows. */
export function figure(fields: Partial<CharHandle> = {}): CharHandle {
  const layers = PARTS.map((name) =>
    clip({ name, row: name, start: 0, dur: 10, pos: [100, 200], rotation: 10 }),
  );
  const [root] = layers;
  const ids = Object.fromEntries(layers.map(({ name, id }) => [name, id]));
  root!.rig = { root: true, part: "hong", height: 500, parts: ids };
  const parts = Object.fromEntries(layers.map((layer) => [layer.name, layer]));
  return { compId: App.project.comp.id, cl: null, root: root!, layers, parts, skeleton: "real", ...fields };
}

export const partOf = ({ parts }: CharHandle, name: PartName) => parts[name] as unknown as Layer;
export const apply = (who: CharHandle, options: MotionOptions) =>
  CharRig.applyMotion!(who, { t0: 0, ...options });
