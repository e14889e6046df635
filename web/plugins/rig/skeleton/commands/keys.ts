import { App } from "../../../../core/app";
import type { Layer, PropValue } from "../../../../core/records";
import { Anim } from "../../../../model/anim/api";
import { UI } from "../../../../ui/api";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { labelsOf } from "../editing/attach";
import { chosenBones, chosenSkel } from "../figure/find";
import { kidsOf } from "../figure/joints";
import { propOf } from "../figure/pose";

const SELECT_BONES_FIRST =
  "Bấm chọn một xương (vd Cánh tay) trước — Keyframe nhánh đặt khóa cho xương đó và các xương con";

function keyBones(label: string, skeleton: Layer, bones: readonly string[]): void {
  const t = App.state.time;
  App.edit(label, () => {
    for (const id of bones)
      Anim.setKey(skeleton, propOf(id), t, Anim.valueRaw(skeleton, propOf(id), t) as PropValue);
  });
}

export const keying = {
  keyPose(skeleton) {
    if (!skeleton) return;
    const bones = Skeleton.onBones(skeleton).map(({ id }) => id);
    keyBones("Keyframe tư thế", skeleton, bones);
    UI.toast(`Đã đặt keyframe tư thế (${bones.length} xương) tại đầu phát`, "ok");
  },

  branchOf(skeleton, bones) {
    const branch = new Set(bones.filter((id) => Skeleton.isOn(skeleton, id)));
    for (const id of branch) for (const kid of kidsOf(skeleton, id)) branch.add(kid.id);
    return Skeleton.onBones(skeleton)
      .map(({ id }) => id)
      .filter((id) => branch.has(id));
  },

  keyBranch(skeleton = chosenSkel(), bones = chosenBones(skeleton)) {
    if (!skeleton || !bones.length) {
      UI.toast(SELECT_BONES_FIRST, "warn");
      return 0;
    }
    const branch = Skeleton.branchOf(skeleton, bones);
    if (!branch.length) return 0;
    keyBones("Keyframe nhánh", skeleton, branch);
    const names = labelsOf(branch, ", ");
    UI.toast(`Đã đặt keyframe nhánh (${branch.length} xương: ${names}) tại đầu phát`, "ok");
    return branch.length;
  },
} satisfies Partial<SkeletonApi>;
