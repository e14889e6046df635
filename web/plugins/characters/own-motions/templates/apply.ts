import { App } from "../../../../core/app";
import { UI } from "../../../../ui/api";
import type { CharHandle, MotionDef, MotionOptions, MotionResult, MotionTrack } from "../../auto-rig-api";
import type { CustomMotion, OwnMotionsApi } from "../../own-motions-api";
import { withDefaults } from "./options";
import { findStoredMotion } from "./store";
import { asCharacter, builtinTarget } from "./target";

const RIGHT_ARM_TRACK = /nearArm|nearForearm|nearHand|ArmR|HandR|_R$|^(upperArm|lowerArm|hand)$/;
const LEFT_ARM_TRACK = /farArm|farForearm|farHand|ArmL|HandL|_L$/;

/** Whether a motion uses general names for body parts, such as "nearArm" for the arm nearer to the viewer. */
export const hasAliasTracks = (tracks: readonly MotionTrack[]): boolean =>
  tracks.some((track) => Object.hasOwn(App.CharRig?.PART_ALIAS ?? {}, String(track?.[0])));

/**
 * Returns how a saved motion must be adapted to a character. `armAware` tells whether the motion uses the arm that the
 * user has chosen. `armSrc` is the arm with which the motion was recorded, and `facingSaved` the direction in which the
 * character looked.
 *
 * Motions of the style "parametric" fit any arm and any direction.
 */
function flagsOf({ style, armAware, closed, facing, tracks }: CustomMotion, arm: string) {
  const parametric = style === "parametric" || Boolean(armAware) || hasAliasTracks(tracks);
  const names = tracks.map((track) => String(track?.[0]));
  const [right, left] = [
    names.some((name) => RIGHT_ARM_TRACK.test(name)),
    names.some((name) => LEFT_ARM_TRACK.test(name)),
  ];
  const oneArm = parametric || right !== left;
  const armSrc: "L" | "R" = !parametric && oneArm && left ? "L" : "R";
  return {
    closed: closed || parametric,
    armAware: parametric || (oneArm && arm !== "auto"),
    armSrc,
    facingSaved: parametric ? undefined : facing,
  };
}

/** Warns the user if a character that is seen from the side would walk backwards. */
function warnBackwards(character: CharHandle, facing: string): void {
  const { CharRig } = App;
  if (CharRig?.guessFacing?.(character) !== "left") return;
  const looks = CharRig.isCharFlipped?.(character, CharRig.localTime(character.cl)) ? "right" : "left";
  if (facing === looks) return;
  const [side, choice] = looks === "left" ? ["trái", "Trái"] : ["phải", "Phải"];
  UI.toast(`Nhân vật nhìn sang ${side} nên sẽ cử động ngược: chọn Hướng mặt “${choice}” rồi áp lại`, "warn");
}

function play(character: CharHandle, label: string, options: MotionOptions): MotionResult | null {
  const result = App.CharRig?.applyMotion?.(character, options);
  if (!result) return null;
  UI.toast(
    `Đã áp “${label}”: ${result.keys} keyframe trên ${result.layers} thuộc tính`,
    result.keys ? "ok" : "warn",
  );
  warnBackwards(character, options.facing ?? "");
  return result;
}

function refuse(text: string): null {
  UI.toast(text, "warn");
  return null;
}

export const applying = {
  builtinTarget,

  applyBuiltinMotion(id, options = {}) {
    const { CharRig } = App;
    const def = Object.hasOwn(CharRig?.MOTIONS ?? {}, id) ? CharRig!.MOTIONS![id] : undefined;
    if (!def) return refuse("Không có mẫu chuyển động này");
    const target = builtinTarget();
    if (!target) return refuse("Chọn nhân vật đã rig hoặc lớp Bộ xương trên timeline rồi bấm mẫu");
    const wanted: MotionOptions = { ...withDefaults(options), motion: id, duration: options.duration };
    return play(asCharacter(target), def.label, wanted);
  },

  applyCustomMotion(id, options = {}) {
    const motion = findStoredMotion(id);
    const { CharRig } = App;
    if (!motion || !CharRig?.applyMotion) return refuse("Không tìm thấy động tác đã lưu");
    const target = builtinTarget();
    if (!target) return refuse("Chọn nhân vật đã rig hoặc lớp Bộ xương rồi bấm mẫu");
    const choice = withDefaults(options);
    const period = Math.max(0.05, Number(motion.dur) || 1);
    const tracks = Array.isArray(motion.tracks) ? motion.tracks : [];
    const flags = flagsOf({ ...motion, tracks }, choice.arm);
    const def: MotionDef = { label: motion.name, period, ramp: 0, tracks, ...flags };
    const wanted: MotionOptions = {
      ...choice,
      def,
      savedFacing: flags.facingSaved,
      closed: flags.closed,
      armAware: flags.armAware,
      armSrc: flags.armSrc,
      nearArm: flags.armAware,
      duration: options.duration ?? (period * choice.loops) / choice.speed,
    };
    return play(asCharacter(target), motion.name, wanted);
  },
} satisfies Partial<OwnMotionsApi>;
