import { App } from "../../../../core/app";
import type { CommandDef } from "../../../../core/defs";
import { Skeleton } from "../../skeleton-api";
import { canBend } from "../binding/layers";
import { chosenSkel, skels } from "../figure/find";
import { motionDialog } from "../motion/dialog";
import { createDialog } from "./create";
import { detachSelected, isBound } from "./modes";

const hasSkeleton = (): boolean => skels().length > 0;
const selectedBone = () => App.getSelectedLayer()?.bone;
const hasBones = (): boolean => Boolean(chosenSkel() && Skeleton.sel.bones.length);

function command(def: Omit<CommandDef, "category">): void {
  App.registerCommand({ category: "Nhân vật", ...def });
}

command({
  id: "skel.create",
  label: "Tạo bộ xương ảo...",
  icon: "skel",
  layerMenu: ["rig", 60],
  run: createDialog,
});
command({
  id: "skel.autoAttach",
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

App.registerMenuItem({ menu: "character", order: 40, command: "skel.create", separatorBefore: true });
App.registerMenuItem({ menu: "character", order: 41, command: "skel.autoAttach" });
App.registerMenuItem({ menu: "character", order: 42, command: "skel.motion" });
App.registerLayerMenuItems({ id: "skeleton", part: "rig", order: 60, items: () => Skeleton.menuItems() });
