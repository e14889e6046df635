import { App } from "../../../../core/app";
import type { Pair } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { Anim } from "../../../../model/anim/api";
import { timeAround } from "../../../../model/project/within";
import type {
  ArmSide,
  CharHandle,
  CharPart,
  CharRigApi,
  Facing,
  MotionOptions,
  PartName,
} from "../../auto-rig-api";
import { chainOf } from "../chain";
import { times } from "../scale";

/**
 * Other names of body parts that motions may use. The near arm is the one nearer to the viewer. Motions for the near
 * arm are written for the right arm; which arm really moves is decided when the motion is applied.
 */
const PART_ALIAS: Record<string, PartName> = {
  nearArm: "tay_tren_R",
  nearForearm: "tay_duoi_R",
  nearHand: "ban_tay_R",
  farArm: "tay_tren_L",
  farForearm: "tay_duoi_L",
  farHand: "ban_tay_L",
  head: "dau",
  torso: "than",
  chest: "than",
  hips: "hong",
  body: "than",
  upperArm: "tay_tren_R",
  lowerArm: "tay_duoi_R",
  hand: "ban_tay_R",
};

const UP_PARTS = ["than", "dau", "toc_truoc", "toc_sau", "mat"];

interface SkeletonLook {
  view?: string;
  far?: ArmSide;
}

/** Returns the skeleton layer, whose data tells from which side the character is drawn. */
export const skeletonOf = ({ skel, layers }: CharHandle): Layer | undefined =>
  skel ?? layers.find((layer) => App.Skeleton?.isSkeleton(layer));

/** Returns −1 for each axis on which the layer is mirrored, else 1. */
function ownMirrorSigns(layer: Layer, t?: number): Pair {
  const scale = t === undefined ? layer.scale : Anim.valueRaw(layer, "scale", t);
  const [x = 100, y = 100] = Array.isArray(scale) ? scale : [];
  return [x < 0 !== Boolean(layer.flipH) ? -1 : 1, y < 0 !== Boolean(layer.flipV) ? -1 : 1];
}

/** Returns −1 for each axis on which the layer appears mirrored, else 1. Mirrored parents count as well. */
const mirrorSignsOnScreen = (layer: Layer | null | undefined, layers: readonly Layer[], t?: number): Pair =>
  layer
    ? chainOf(layer, layers)
        .map((one) => ownMirrorSigns(one, t))
        .reduce(times)
    : [1, 1];

const asLayer = (one: object): Layer | null => ("type" in one ? (one as Layer) : null);

const swapArmSide = (part: string): string =>
  part.replace(/_([LR])$/, (_, side: string) => (side === "L" ? "_R" : "_L"));

const sideOf = (text: unknown): ArmSide | undefined => (text === "L" || text === "R" ? text : undefined);

/** Whether the character is drawn from the side or in three-quarter view. Such characters look to the left. */
const looksToSide = (skel: Layer | undefined): boolean => {
  const { view = "front" } = (skel?.data ?? {}) as SkeletonLook;
  return view !== "front";
};

/**
 * Whether the character looks to the side, also in three-quarter view. Both arms then reach forward in the same
 * direction.
 */
export const showsSide = (character: CharHandle): boolean => looksToSide(skeletonOf(character));

const guessFacing = ({ skel }: CharHandle): Facing => (looksToSide(skel) ? "left" : "right");

/**
 * Whether the character appears mirrored at the time `t` of its composition. If both the character and the layer that
 * shows its composition (`hostLayer`) are mirrored, the character looks in its original direction again.
 */
function isCharFlipped({ cl: hostLayer, skel, root, layers = [] }: CharHandle, t?: number): boolean {
  const inside = [skel, asLayer(root)].some((layer) => mirrorSignsOnScreen(layer, layers, t)[0] < 0);
  const outside = hostLayer && t !== undefined ? timeAround([hostLayer], t, App.project.comp.fps) : t;
  return inside !== mirrorSignsOnScreen(hostLayer, App.project.layers, outside)[0] < 0;
}

/**
 * Tells how the movements of a mirrored body part must be changed. `turn` is −1 if the part appears to turn the
 * opposite way, `x` is −1 if it appears to move to the opposite side.
 */
export interface Flip {
  turn: number;
  x: number;
}

/**
 * A parent of the body part may be mirrored, such as the torso for an arm. Returns how this changes the part's
 * movements: `turn` is −1 if the part appears to turn the opposite way, `x` is −1 if it appears to move to the
 * opposite side.
 */
export function flipWithin({ root, layers }: CharHandle, part: CharPart, t: number): Flip {
  const [layer, characterRoot] = [asLayer(part), asLayer(root)];
  if (!layer || !characterRoot) return { turn: 1, x: 1 };
  const ownSigns = ownMirrorSigns(layer, t);
  // A mirrored layer has the sign −1, others have 1. `mirrorSignsOnScreen` multiplies the signs of a layer and all its
  // parents. Only the parents between the body part and the character's root layer matter here, so the other signs are
  // divided out. For 1 and −1, dividing is the same as multiplying.
  const [x, y] = times(
    times(mirrorSignsOnScreen(layer, layers, t), ownSigns),
    mirrorSignsOnScreen(characterRoot, layers, t),
  );
  return { turn: x * y, x };
}

export const sides = {
  PART_ALIAS,
  UP_PARTS,

  aliasPart: (name: string): string => (Object.hasOwn(PART_ALIAS, name) ? PART_ALIAS[name]! : name),
  swapArmSide,

  mapArmPart: (part: string, wantedArm?: string, writtenArm = "R"): string =>
    sideOf(wantedArm) && wantedArm !== writtenArm ? swapArmSide(part) : part,

  guessFacing,
  isCharFlipped,
  turnOf: (character: CharHandle, part: CharPart, t: number) => flipWithin(character, part, t).turn,

  /**
   * Returns the direction for which the keyframes of a motion must be calculated. `facing` is the direction on the
   * screen, so it is reversed for a mirrored character.
   */
  resolveFacing(character: CharHandle, { facing, t0 }: MotionOptions = {}): Facing {
    const wanted = facing === "left" || facing === "right" ? facing : guessFacing(character);
    if (!isCharFlipped(character, t0)) return wanted;
    return wanted === "left" ? "right" : "left";
  },

  /**
   * Returns the sign of a rotation that moves the body part forward. Parts that hang down need the opposite sign of
   * parts that point up.
   */
  faceSign: (part: string, facing: Facing): number =>
    UP_PARTS.includes(part) === (facing === "right") ? 1 : -1,

  /** Returns the sign of a rotation that moves an arm or leg away from the body. */
  outSign: (part: string, facing: Facing): number =>
    (part.endsWith("_L") ? -1 : 1) * (facing === "left" ? -1 : 1),

  nearArm(character: CharHandle, facing: Facing): ArmSide {
    const { far } = (skeletonOf(character)?.data ?? {}) as SkeletonLook;
    if (sideOf(far)) return far === "R" ? "L" : "R";
    return facing === "left" ? "L" : "R";
  },
} satisfies Partial<CharRigApi>;
