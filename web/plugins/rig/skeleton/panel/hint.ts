/*
 * Chooses the hint at the bottom of the skeleton panel. The drawing mode comes first, then the
 * number of chosen bones, and joint editing matters only if no bone is chosen.
 */
import type { Layer } from "../../../../core/records";
import { Skeleton } from "../../skeleton-api";
import { chosenBones } from "../figure/find";
import { isCustom } from "../figure/joints";
import { BONE_BY_ID } from "../figure/tables";

const JOINTS =
  "Chỉnh khớp: kéo chấm khớp = đổi độ dài 1 xương; kéo ô vuông = co giãn cả bộ (tâm Hông); kéo nút tròn ở Hông = dời cả bộ.";
const START = "Bấm xương để chọn. Kéo xương = xoay. Kéo nút tròn ở Hông = dời cả bộ.";

/**
 * Without a bone to draw, the hint asks the user to pick one. For a custom figure it adds that
 * only drawn bones can be used.
 */
function forDrawing(skeleton: Layer): string {
  const bone = Skeleton.drawTarget && BONE_BY_ID[Skeleton.drawTarget];
  const how = bone
    ? `Kéo trên khung xem từ khớp gốc tới đầu xương "${bone.label}". Bắt đầu gần đầu xương có sẵn = hút vào khớp.`
    : "Bấm tên xương trong danh sách để vẽ.";
  return how + (isCustom(skeleton) ? " Chỉ xương đã vẽ được dùng." : "");
}

/** Returns a hint about what the user can do next. */
export function hintFor(skeleton: Layer): string {
  if (Skeleton.drawMode) return forDrawing(skeleton);
  const bones = chosenBones(skeleton);
  if (bones.length === 1) {
    return `Vẽ (Cọ / Bút / Hình) = gắn vào "${BONE_BY_ID[bones[0]!]!.label}". Ctrl+bấm lớp / hình = gắn cứng.`;
  }
  // Two or more bones can bend a picture only if `chainOf` finds a chain through them; otherwise
  // the hint says that they aren't connected.
  if (bones.length) {
    return Skeleton.chainOf(bones, skeleton)
      ? `Ctrl+bấm ảnh / lớp vẽ = gắn UỐN (puppet) theo ${bones.length} xương.`
      : "Các xương chưa liền nhau.";
  }
  return Skeleton.editJoints ? JOINTS : START;
}
