/** Ready-made motions of characters, how strong they are, and their bars on the timeline. */
import "./refs";
import "./lanes";
import "./sections";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { commands, plugins } from "../../../core/registry";
import { MotionBlocks, type MotionOptions, MotionStrength } from "../motions-api";
import { type CharHandle, CharRig } from "../rig-api";
import { writeMotion } from "./apply";
import { blocks } from "./blocks";
import { motionDialog } from "./dialog";
import { ARM_GESTURE, MOTION_GROUPS, MOTIONS } from "./presets";
import { selection } from "./selection";
import { sides } from "./sides";
import { strength } from "./strength";

/** Who holds the motion's block: the layer that the user sees as the character. */
const ownerOf = ({ cl, skel, root }: CharHandle): Layer | null =>
  [cl, skel, root].map((layer) => App.findLayer(layer?.id)).find(Boolean) ?? null;

/** Keyframes are always written at full strength: a motion applied at 0 % can be brought back. */
function applyMotion(character: CharHandle, options: MotionOptions) {
  const full = { ...options, amp: 100 };
  if (!character || MotionStrength._col) return writeMotion(character, options);
  const name = options.def?.label ?? MOTIONS[options.motion ?? ""]?.label ?? options.name ?? options.label;
  return MotionStrength.capture({
    run: () => writeMotion(character, full),
    owner: ownerOf(character),
    amp: options.amp,
    name,
  });
}

Object.assign(CharRig, sides, { MOTIONS, MOTION_GROUPS, ARM_GESTURE, applyMotion, motionDialog });
Object.assign(MotionStrength, strength);
Object.assign(MotionBlocks, blocks, selection);

commands.add({
  id: "char.motion",
  menu: ["character", 30],
  label: "Chuyển động mẫu cho nhân vật...",
  category: "Nhân vật",
  layerMenu: ["rig", 20],
  enabled: () => Boolean(CharRig.findChar()),
  run: motionDialog,
});

plugins.add({
  id: "motion-strength",
  name: "Cường độ chuyển động + Khối động tác — v1.17.32",
  description:
    'Thanh Cường độ 0–200 % khi áp chuyển động từ Thư viện + mục "Cường độ chuyển động" trong Thuộc tính của lớp đã áp.',
});
