import { App } from "../../../../core/app";
import type { CommandDef } from "../../../../core/defs";
import { commands, layerMenuItems } from "../../../../core/registry";
import { Skeleton } from "../../skeleton-api";
import { motionDialog } from "../as-character/dialog";
import { canBend } from "../binding/layers";
import { chosenSkel, skels } from "../figure/find";
import { createDialog } from "./create";
import { detachSelected, isBound } from "./modes";

const hasSkeleton = (): boolean => skels().length > 0;
const selectedBone = () => App.getSelectedLayer()?.bone;
const hasBones = (): boolean => Boolean(chosenSkel() && Skeleton.sel.bones.length);

function command(def: Omit<CommandDef, "category">): void {
  commands.add({ category: "Nhân vật", ...def });
}

command({
  id: "skel.create",
  menu: ["character", 40, "line"],
  label: "Tạo bộ xương ảo...",
  icon: "skel",
  layerMenu: ["rig", 60],
  run: createDialog,
});
command({
  id: "skel.autoAttach",
  menu: ["character", 41],
  label: "Gắn theo tên lớp vào bộ xương",
  layerMenu: ["rig", 61],
  enabled: hasSkeleton,
  run: () => Skeleton.autoAttachByName(),
});
command({
  id: "skel.detach",
  label: "Gỡ khỏi xương",
  contexts: ["layer"],
  layerMenu: ["rig", 62],
  enabled: () => App.getSelectedLayers().some(isBound),
  run: detachSelected,
});
command({
  id: "skel.toggleMode",
  label: "Đổi kiểu gắn xương (cứng ↔ uốn)",
  contexts: ["layer"],
  layerMenu: ["rig", 63],
  enabled: () => Boolean(selectedBone()),
  run: () => Skeleton.toggleMode(),
});
command({
  id: "skel.hardJoint",
  label: "⟂ Gắn kiểu Khớp cứng (xoay nguyên khối, chỉ uốn ở khớp)",
  contexts: ["layer"],
  layerMenu: ["rig", 64],
  enabled: () => Boolean(selectedBone() && canBend(App.getSelectedLayer()!)),
  checked: () => Boolean(selectedBone() && Skeleton.isHard(App.getSelectedLayer()!)),
  run: () => Skeleton.hardMode(),
});
command({
  id: "skel.motion",
  menu: ["character", 42],
  label: "Chuyển động mẫu cho bộ xương...",
  layerMenu: ["rig", 65],
  enabled: () => hasSkeleton() && Boolean(App.CharRig?.applyMotion),
  run: motionDialog,
});
command({
  id: "skel.keyBranch",
  label: "Keyframe nhánh (xương đang chọn + các xương con)",
  shortcut: "Shift+K",
  enabled: hasBones,
  when: hasBones,
  run: () => Skeleton.keyBranch(),
});

layerMenuItems.add({ id: "skeleton", part: "rig", order: 60, items: () => Skeleton.menuItems() });
