import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { commands } from "../../../../core/registry";
import type { MotionOptions } from "../../auto-rig-api";
import { type CharHandle, CharRig, type CharRigApi } from "../../auto-rig-api";
import { writeMotion } from "./apply";
import { sizeOf } from "./course";
import { motionDialog } from "./dialog";
import { ARM_GESTURE, MOTION_GROUPS, MOTIONS } from "./presets";
import { sides } from "./sides";

/**
 * Returns the layer whose timeline row shows the motion as a bar: the layer that shows the character's composition
 * (`cl`), else the character's skeleton (`skel`), else its main body part (`root`).
 */
const ownerOf = ({ cl, skel, root }: CharHandle): Layer | null =>
  [cl, skel, root].map((layer) => App.findLayer(layer?.id)).find(Boolean) ?? null;

/**
 * Applies a motion. Keyframes are written at full strength and scaled afterwards, so a motion applied at 0 % can be
 * made stronger later.
 */
function applyMotion(character: CharHandle, options: MotionOptions = {}) {
  const { MotionStrength } = App;
  if (!character || !MotionStrength || MotionStrength._col) return writeMotion(character, options);
  const name = options.def?.label ?? MOTIONS[options.motion ?? ""]?.label ?? options.name ?? options.label;
  return MotionStrength.capture({
    run: () => writeMotion(character, { ...options, amp: 100 }),
    owner: ownerOf(character),
    amp: options.amp,
    name,
  });
}

/** The functions and tables of `CharRig` that concern ready-made motions of characters, such as walking or waving. */
export const motions = {
  ...sides,
  MOTIONS,
  MOTION_GROUPS,
  ARM_GESTURE,
  applyMotion,
  sizeOf,
  motionDialog,
} satisfies Partial<CharRigApi>;

commands.add({
  id: "char.motion",
  menu: ["character", 30],
  label: "Chuyển động mẫu cho nhân vật...",
  category: "Nhân vật",
  layerMenu: ["rig", 20],
  enabled: () => Boolean(CharRig.findChar()),
  run: motionDialog,
});
