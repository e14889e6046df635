import type { Pair } from "../../../../core/geometry";
import type { BoneDef, Joints, Side, SkeletonApi, ViewDef, ViewId } from "../../skeleton-api";

const bone = (id: string, label: string, parent: string | null, root: string, tip: string, side: Side) => ({
  id,
  label,
  parent,
  root,
  tip,
  side,
});

/** All bones. Parents stand before their children. */
export const BONES: readonly BoneDef[] = [
  bone("hips", "Hông", null, "pelvis", "hipC", "C"),
  bone("chest", "Thân", "hips", "waist", "neck", "C"),
  bone("head", "Đầu", "chest", "neck", "headTop", "C"),
  bone("upperArmL", "Cánh tay trái", "chest", "shoulderL", "elbowL", "L"),
  bone("lowerArmL", "Cẳng tay trái", "upperArmL", "elbowL", "wristL", "L"),
  bone("handL", "Bàn tay trái", "lowerArmL", "wristL", "handTipL", "L"),
  bone("upperArmR", "Cánh tay phải", "chest", "shoulderR", "elbowR", "R"),
  bone("lowerArmR", "Cẳng tay phải", "upperArmR", "elbowR", "wristR", "R"),
  bone("handR", "Bàn tay phải", "lowerArmR", "wristR", "handTipR", "R"),
  bone("thighL", "Đùi trái", "hips", "hipL", "kneeL", "L"),
  bone("shinL", "Cẳng chân trái", "thighL", "kneeL", "ankleL", "L"),
  bone("footL", "Bàn chân trái", "shinL", "ankleL", "toeL", "L"),
  bone("thighR", "Đùi phải", "hips", "hipR", "kneeR", "R"),
  bone("shinR", "Cẳng chân phải", "thighR", "kneeR", "ankleR", "R"),
  bone("footR", "Bàn chân phải", "shinR", "ankleR", "toeR", "R"),
];

const VIEWS: readonly ViewDef[] = [
  { id: "front", label: "Chính diện" },
  { id: "q34", label: "Góc 3/4" },
  { id: "side", label: "Nghiêng" },
];

/**
 * Positions of each joint in the front, three-quarter and side view. The figure is 650 units high, its pelvis is the
 * origin, and y points down.
 */
const REST: Record<string, [front: Pair, q34: Pair, side: Pair]> = {
  pelvis: [
    [0, 0],
    [0, 0],
    [0, 0],
  ],
  hipC: [
    [0, 28],
    [-4, 28],
    [0, 28],
  ],
  waist: [
    [0, -18],
    [-2, -18],
    [0, -18],
  ],
  neck: [
    [0, -205],
    [-14, -205],
    [-6, -205],
  ],
  headTop: [
    [0, -335],
    [-20, -335],
    [-10, -335],
  ],
  shoulderL: [
    [58, -188],
    [34, -186],
    [0, -188],
  ],
  elbowL: [
    [74, -95],
    [44, -94],
    [6, -96],
  ],
  wristL: [
    [84, -8],
    [50, -8],
    [4, -8],
  ],
  handTipL: [
    [88, 40],
    [50, 40],
    [-2, 40],
  ],
  shoulderR: [
    [-58, -188],
    [-50, -190],
    [-8, -190],
  ],
  elbowR: [
    [-74, -95],
    [-58, -100],
    [-2, -98],
  ],
  wristR: [
    [-84, -8],
    [-62, -16],
    [-4, -10],
  ],
  handTipR: [
    [-88, 40],
    [-66, 30],
    [-10, 38],
  ],
  hipL: [
    [32, 22],
    [16, 22],
    [4, 20],
  ],
  kneeL: [
    [36, 152],
    [14, 152],
    [4, 152],
  ],
  ankleL: [
    [38, 282],
    [14, 282],
    [4, 282],
  ],
  toeL: [
    [44, 312],
    [-12, 306],
    [-34, 304],
  ],
  hipR: [
    [-32, 22],
    [-24, 18],
    [-4, 18],
  ],
  kneeR: [
    [-36, 152],
    [-28, 148],
    [-4, 150],
  ],
  ankleR: [
    [-38, 282],
    [-30, 278],
    [-4, 280],
  ],
  toeR: [
    [-44, 312],
    [-56, 300],
    [-42, 302],
  ],
};

const view = (index: number): Joints =>
  Object.fromEntries(Object.entries(REST).map(([joint, places]) => [joint, places[index]!]));

const PRESETS: Record<ViewId, Joints> = { front: view(0), q34: view(1), side: view(2) };

const PART2BONE = {
  hong: "hips",
  than: "chest",
  dau: "head",
  tay_tren_L: "upperArmL",
  tay_duoi_L: "lowerArmL",
  ban_tay_L: "handL",
  tay_tren_R: "upperArmR",
  tay_duoi_R: "lowerArmR",
  ban_tay_R: "handR",
  dui_L: "thighL",
  ong_chan_L: "shinL",
  ban_chan_L: "footL",
  dui_R: "thighR",
  ong_chan_R: "shinR",
  ban_chan_R: "footR",
};

const byId = Object.fromEntries(BONES.map((one) => [one.id, one]));

export const tables = {
  BONES,
  // Without a prototype, names from damaged files such as "__proto__" find nothing.
  BY: Object.assign(Object.create(null) as Record<string, BoneDef>, byId),
  VIEWS,
  PRESETS,
  PART2BONE,
} satisfies Partial<SkeletonApi>;

/** The definition of each bone, by bone id. */
export const { BY: BONE_BY_ID } = tables as { BY: Readonly<Record<string, BoneDef | undefined>> };
