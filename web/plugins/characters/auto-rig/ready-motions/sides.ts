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
  skel ?? layers.find((layer) => App.Skeleton?.isSkeleton(layer));

/** Along each axis −1 where the layer is mirrored. */
function flipOf(layer: Layer, t?: number): Pair {
  const scale = t === undefined ? layer.scale : Anim.valueRaw(layer, "scale", t);
  const [x = 100, y = 100] = Array.isArray(scale) ? scale : [];
  return [x < 0 !== Boolean(layer.flipH) ? -1 : 1, y < 0 !== Boolean(layer.flipV) ? -1 : 1];
}

/** The same as the layer is seen, through all that it hangs on. */
const flipSeen = (layer: Layer | null | undefined, layers: readonly Layer[], t?: number): Pair =>
  layer
    ? chainOf(layer, layers)
        .map((one) => flipOf(one, t))
        .reduce(times)
    : [1, 1];

const asLayer = (one: object): Layer | null => ("type" in one ? (one as Layer) : null);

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

/** At a time of the character's composition. A mirrored figure in a mirrored one looks where it was drawn to look. */
function isCharFlipped({ cl, skel, root, layers = [] }: CharHandle, t?: number): boolean {
  const inside = [skel, asLayer(root)].some((layer) => flipSeen(layer, layers, t)[0] < 0);
  const outside = cl && t !== undefined ? timeAround([cl], t, App.project.comp.fps) : t;
  return inside !== flipSeen(cl, App.project.layers, outside)[0] < 0;
}

/** −1 for a part that turns the other way round than it is seen, and −1 for one that goes to the other side. */
export interface Flip {
  turn: number;
  x: number;
}

/** What a part has from the mirrored ones that carry it. The figure's own mirroring counts by where it looks. */
export function flipWithin({ root, layers }: CharHandle, part: CharPart, t: number): Flip {
  const [layer, figure] = [asLayer(part), asLayer(root)];
  if (!layer || !figure) return { turn: 1, x: 1 };
  const own = flipOf(layer, t);
  // What carries the part, without the part itself.
  const [x, y] = times(times(flipSeen(layer, layers, t), own), flipSeen(figure, layers, t));
  return { turn: x * y, x };
}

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
  turnOf: (character: CharHandle, part: CharPart, t: number) => flipWithin(character, part, t).turn,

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
