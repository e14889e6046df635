import type { Layer } from "../../../../core/records";
import { Anim } from "../../../../model/anim/api";
import type { ArmSide, CharHandle, CharRigApi, Facing, MotionOptions, PartName } from "../../auto-rig-api";

/** Near arms are written as the right one; who plays the motion chooses the arm. */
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

/** The skeleton that tells how the figure stands. */
export const skeletonOf = ({ skel, layers }: CharHandle): Layer | undefined =>
  skel ?? layers.find(({ type }) => type === "skeleton");

const isFlipX = (layer: Layer | null | undefined, t?: number): boolean => {
  if (!layer) return false;
  const scale = t === undefined ? layer.scale : Anim.valueRaw(layer, "scale", t);
  const x = Array.isArray(scale) ? (scale[0] ?? 100) : 100;
  return x < 0 !== Boolean(layer.flipH);
};

const asLayer = (root: CharHandle["root"]): Layer | null => ("type" in root ? (root as Layer) : null);

const swapArmSide = (part: string): string =>
  part.replace(/_([LR])$/, (_, side: string) => (side === "L" ? "_R" : "_L"));

const sideOf = (text: unknown): ArmSide | undefined => (text === "L" || text === "R" ? text : undefined);

/** Figures that are drawn aside look to their left. */
const isAside = (skel: Layer | undefined): boolean => {
  const { view = "front" } = (skel?.data ?? {}) as SkeletonLook;
  return view !== "front";
};

/** The figure shows its side: both arms reach forward the same way. */
export const showsSide = (character: CharHandle): boolean => isAside(skeletonOf(character));

const guessFacing = ({ skel }: CharHandle): Facing => (isAside(skel) ? "left" : "right");

const isCharFlipped = ({ cl, skel, root }: CharHandle, t?: number): boolean =>
  [cl, skel, asLayer(root)].some((layer) => isFlipX(layer, t));

/** Where the figure looks, which limbs swing to which side, and which arm is nearer. */
export const sides = {
  PART_ALIAS,
  UP_PARTS,

  aliasPart: (name: string): string => (Object.hasOwn(PART_ALIAS, name) ? PART_ALIAS[name]! : name),
  swapArmSide,

  mapArmPart: (part: string, arm?: string, authored = "R"): string =>
    sideOf(arm) && arm !== authored ? swapArmSide(part) : part,

  guessFacing,
  isCharFlipped,

  /** "right" stays the right of the screen, also for a mirrored character. */
  resolveFacing(character: CharHandle, { facing, t0 }: MotionOptions = {}): Facing {
    const wanted = facing === "left" || facing === "right" ? facing : guessFacing(character);
    if (!isCharFlipped(character, t0)) return wanted;
    return wanted === "left" ? "right" : "left";
  },

  /** What hangs down swings forward the other way round. */
  faceSign: (part: string, facing: Facing): number =>
    UP_PARTS.includes(part) === (facing === "right") ? 1 : -1,

  outSign: (part: string, facing: Facing): number =>
    (part.endsWith("_L") ? -1 : 1) * (facing === "left" ? -1 : 1),

  nearArm(character: CharHandle, facing: Facing): ArmSide {
    const { far } = (skeletonOf(character)?.data ?? {}) as SkeletonLook;
    if (sideOf(far)) return far === "R" ? "L" : "R";
    return facing === "left" ? "L" : "R";
  },
} satisfies Partial<CharRigApi>;
