import type { PopupMenuItem } from "../../../core/defs";

export interface MenuGroup {
  label: string;
  ids: string[];
  /** Commands whose id begins with one of these follow the listed ones. */
  prefixes?: string[];
  extra?(): PopupMenuItem[];
}

/** What users reach for most. */
export const TOP = [
  "layer.copy",
  "layer.paste",
  "layer.pasteOriginal",
  "edit.duplicate",
  "layer.rename",
  "edit.delete",
];

/** Everything else by theme; a command that is not registered is passed over. */
export const GROUPS: MenuGroup[] = [
  {
    label: "Cắt & thời gian",
    ids: [
      "layer.split",
      "layer.splitRow",
      "layer.trimIn",
      "layer.trimOut",
      "layer.freeze",
      "layer.reverse",
      "layer.speed",
    ],
  },
  {
    label: "Biến đổi",
    ids: [
      "layer.distort",
      "layer.warp",
      "layer.fit",
      "layer.fill",
      "layer.center",
      "layer.flipH",
      "layer.flipV",
      "layer.anchorCenter",
      "layer.toDrawing",
      "attrs.copy",
      "attrs.paste",
      "attrs.pasteSpecial",
      "motion.attach",
      "motion.detach",
      "path.pastePos",
      "path.pasteOrient",
    ],
  },
  { label: "Hiệu ứng & màu", ids: ["layer.labelColor", "layer.alphaLock", "drawing.clear"] },
  {
    label: "Mặt nạ / Track matte",
    ids: [
      "mask.addRectLayer",
      "mask.reveal",
      "mask.deleteActive",
      "matte.quick",
      "matte.release",
      "matte.toggleHide",
    ],
    prefixes: ["matte.mode."],
  },
  {
    label: "Âm thanh",
    ids: [
      "layer.extractAudio",
      "layer.toggleMute",
      "amp.convert",
      "amp.makeKeys",
      "amp.copyKeys",
      "amp.pasteKeys",
    ],
  },
  {
    label: "Keyframe",
    ids: ["kf.add.shown", "reveal.keyed", "reveal.modified", "reveal.all"],
    prefixes: ["kf.add", "reveal.", "keys."],
  },
  { label: "Thứ tự", ids: ["layer.forward", "layer.backward", "layer.toFront", "layer.toBack"] },
  {
    label: "Hàng / lớp",
    ids: ["layer.toggleVisible", "layer.toggleLock", "layer.toggleShy", "layer.renameRow"],
  },
  {
    label: "Nhóm / Bố cục",
    ids: [
      "layer.precompose",
      "layer.mergeDrawing",
      "comp.openSelected",
      "layer.parentToPrev",
      "layer.unparent",
    ],
  },
  {
    label: "Rigging & khẩu hình",
    ids: [
      "char.rig",
      "char.motion",
      "char.swap",
      "ik.create",
      "puppet.keyAll",
      "lipsync.auto",
      "switch.fromSelection",
      "switch.fromFiles",
      "switch.fromFolder",
      "skel.create",
      "skel.autoAttach",
      "skel.detach",
      "skel.toggleMode",
      "skel.hardJoint",
      "skel.motion",
    ],
  },
];
