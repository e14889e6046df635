import { App } from "../../../../core/app";
import type { SkeletonApi } from "../../skeleton-api";
import { BY } from "../figure/tables";

type Words = readonly [result: string, words: readonly string[]];

const SIDES: readonly Words[] = [
  ["L", ["trai", "left", "l"]],
  ["R", ["phai", "right", "r"]],
];

/**
 * Limbs come first and need a side. The first match decides, so that longer names win over the words in them: a hand
 * and a wrist over the arm, a knee («đầu gối») over the head.
 */
const PARTS: readonly Words[] = [
  ["hand", ["ban tay", "hand", "co tay"]],
  ["foot", ["ban chan", "foot", "giay", "shoe", "co chan", "mat ca"]],
  ["lowerArm", ["cang tay", "tay duoi", "forearm", "lower arm", "cui tay", "khuyu tay"]],
  ["shin", ["cang chan", "ong chan", "chan duoi", "bap chan", "shin", "calf", "lower leg", "dau goi"]],
  ["thigh", ["dui", "thigh", "upper leg", "chan tren"]],
  ["upperArm", ["canh tay", "bap tay", "tay tren", "upper arm", "tay", "arm"]],
  ["thigh", ["chan", "leg"]],
  ["head", ["dau", "head", "mat", "face", "toc", "hair", "co", "neck"]],
  ["chest", ["than", "nguc", "body", "torso", "chest", "ao", "lung"]],
  ["hips", ["hong", "hip", "hips", "pelvis", "quan", "eo"]],
];

/** The standard names of parts, without their side. */
const STANDARD: Readonly<Record<string, string>> = {
  hong: "hips",
  than: "chest",
  dau: "head",
  toc_sau: "head",
  toc_truoc: "head",
  mat: "head",
  tay_tren: "upperArm",
  tay_duoi: "lowerArm",
  ban_tay: "hand",
  dui: "thigh",
  ong_chan: "shin",
  ban_chan: "foot",
};

/** Without accents and signs, so that whole words can be found between blanks. */
function plain(name: string): string {
  const bare = name
    .toLowerCase()
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .replaceAll("đ", "d");
  return ` ${bare.replace(/[_\-.,()\s]+/g, " ").trim()} `;
}

const found = (text: string, table: readonly Words[]): string | undefined =>
  table.find(([, words]) => words.some((word) => text.includes(` ${word} `)))?.[0];

function byStandard(name: string): string | null {
  const [, base = "", side = ""] = /^(.*?)(?:_([LR]))?$/.exec(App.CharRig?.partKey(name) ?? "") ?? [];
  const bone = (STANDARD[base] ?? "") + side;
  return BY[bone] ? bone : null;
}

export const naming = {
  nameToBone(name) {
    const text = plain(name.slice(name.lastIndexOf("/") + 1));
    if (/ pivot[ :]/.test(text)) return null;
    const part = found(text, PARTS) ?? "";
    if (BY[part]) return part;
    const bone = part + (found(text, SIDES) ?? "");
    return BY[bone] ? bone : byStandard(name);
  },
} satisfies Partial<SkeletonApi>;
