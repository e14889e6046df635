import type { CharRigApi, PartName } from "../auto-rig-api";

/** Parent and displayed name of each body part. Parents stand before their children. */
const TABLE: readonly [part: PartName, parent: PartName | null, label: string][] = [
  ["hong", null, "Hông"],
  ["than", "hong", "Thân"],
  ["dau", "than", "Đầu"],
  ["toc_sau", "dau", "Tóc sau"],
  ["toc_truoc", "dau", "Tóc trước"],
  ["mat", "dau", "Mặt"],
  ["tay_tren_L", "than", "Cánh tay trái"],
  ["tay_duoi_L", "tay_tren_L", "Cẳng tay trái"],
  ["ban_tay_L", "tay_duoi_L", "Bàn tay trái"],
  ["tay_tren_R", "than", "Cánh tay phải"],
  ["tay_duoi_R", "tay_tren_R", "Cẳng tay phải"],
  ["ban_tay_R", "tay_duoi_R", "Bàn tay phải"],
  ["dui_L", "hong", "Đùi trái"],
  ["ong_chan_L", "dui_L", "Ống chân trái"],
  ["ban_chan_L", "ong_chan_L", "Bàn chân trái"],
  ["dui_R", "hong", "Đùi phải"],
  ["ong_chan_R", "dui_R", "Ống chân phải"],
  ["ban_chan_R", "ong_chan_R", "Bàn chân phải"],
];

const columnByPart = <T>(column: (row: (typeof TABLE)[number]) => T) =>
  Object.fromEntries(TABLE.map((row) => [row[0], column(row)])) as Record<PartName, T>;

export const vocabulary = {
  PARTS: TABLE.map(([part]) => part),
  PARENT: columnByPart(([, parent]) => parent),
  LABEL: columnByPart(([, , label]) => label),
  OPTIONAL: ["mat", "ban_tay_L", "ban_tay_R"] as readonly PartName[],
  SKELETONS: { real: "Người thật", chibi: "Chibi" },
  SWAP_GROUPS: [
    ["dau", "Đầu", ["dau"]],
    ["toc", "Tóc", ["toc_sau", "toc_truoc"]],
    ["mat", "Mặt", ["mat"]],
    ["than", "Thân (áo)", ["than"]],
    ["hong", "Hông (quần)", ["hong"]],
    ["tay", "Tay", ["tay_tren_L", "tay_duoi_L", "ban_tay_L", "tay_tren_R", "tay_duoi_R", "ban_tay_R"]],
    ["chan", "Chân", ["dui_L", "ong_chan_L", "dui_R", "ong_chan_R"]],
    ["giay", "Giày / bàn chân", ["ban_chan_L", "ban_chan_R"]],
  ],
} satisfies Partial<CharRigApi>;

export const HEAD: readonly PartName[] = ["dau", "toc_sau", "toc_truoc", "mat"];

/** Body parts to which all others can be attached, the best one first: hip, torso and head. */
export const TRUNK: readonly PartName[] = ["hong", "than", "dau"];

/**
 * Returns the body part to which `part` must be attached, such as the torso for an upper arm. If the character has no
 * such part, the next one towards the hip is returned. `available` contains the character's parts. Returns null if
 * none fits.
 */
export function nearestParentPart(
  part: PartName,
  available: Partial<Record<PartName, unknown>>,
): PartName | null {
  let ancestor = vocabulary.PARENT[part];
  while (ancestor && !available[ancestor]) ancestor = vocabulary.PARENT[ancestor];
  return ancestor;
}
