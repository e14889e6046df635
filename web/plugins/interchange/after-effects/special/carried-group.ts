/*
 * Samples a shape group's own position, scale and rotation at the job's frame times, combines them
 * with the matrix of each frame and returns three keyframe tracks. `places`, `frameAt` and `moved`
 * share the index of `times`, so nothing may be filtered or reordered between these steps.
 */
import { IDENTITY, type Pair } from "../../../../core/geometry";
import type { Matrix } from "../../../../core/records";
import { Anim } from "../../../../model/anim/api";
import type { GroupTransform, ShapeApi, ShapeGroupEntry } from "../../../shapes/shape-layer-api";
import type { AETransform } from "../../after-effects-api";
import type { LayerJob } from "../project/build-state";
import { withMovement } from "../project/carried";
import { bakedKeys, MAX_NUMBER_ERROR, MAX_PLACE_ERROR, num } from "../values";

/**
 * Bones can move a single group of a shape layer. Returns this movement as keyframes for the group's position, scale
 * and rotation.
 */
export function carriedGroup(
  job: LayerJob,
  shape: ShapeApi,
  group: ShapeGroupEntry,
): Pick<AETransform, "pos" | "scale" | "rotation"> {
  const { layer } = job;
  const times = job.frames();
  const places = times.map((t) => {
    const at = (name: keyof GroupTransform) =>
      num(Anim.value(layer, group.prop(name), t), shape.TF_DEF[name]);
    const pos: Pair = [at("posX"), at("posY")];
    const scale: Pair = [at("scaleX"), at("scaleY")];
    return { pos, scale, rot: at("rot") };
  });
  // Without a matrix from `groupPre`, the frame gets a fresh copy of the identity, so a change to
  // the returned matrix can't reach the shared `IDENTITY`.
  const frameAt = (i: number) => shape.groupPre(layer, group, times[i]!) ?? ([...IDENTITY] as Matrix);
  const moved = withMovement(places, frameAt);
  return {
    pos: { keys: bakedKeys(times, (i) => moved[i]!.pos, MAX_PLACE_ERROR) },
    scale: { keys: bakedKeys(times, (i) => moved[i]!.scale, MAX_PLACE_ERROR) },
    rotation: { keys: bakedKeys(times, (i) => moved[i]!.rot, MAX_NUMBER_ERROR) },
  };
}
