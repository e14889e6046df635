import { App } from "../../../../core/app";
import { withoutAccents } from "../../../../core/text";
import type { SkeletonApi } from "../../skeleton-api";
import { BONE_BY_ID } from "../figure/tables";

type Words = readonly [result: string, words: readonly string[]];

const SIDES: readonly Words[] = [
  ["L", ["trái", "left", "l"]],
  ["R", ["phải", "right", "r"]],
];

/**
 * Words in layer names that stand for a body part. Layers are attached to the matching bone.
 *
 * The first match wins, so specific words must come before general ones: "bàn tay" (hand) before "tay" (arm), and
 * "đầu gối" (knee) before "đầu" (head).
 */
const PARTS: readonly Words[] = [
  ["hand", ["bàn tay", "hand", "cổ tay"]],
  ["foot", ["bàn chân", "foot", "giày", "giầy", "shoe", "cổ chân", "mắt cá"]],
  ["lowerArm", ["cẳng tay", "tay dưới", "forearm", "lower arm", "cùi tay", "khuỷu tay"]],
  ["shin", ["cẳng chân", "ống chân", "chân dưới", "bắp chân", "shin", "calf", "lower leg", "đầu gối"]],
  ["thigh", ["đùi", "thigh", "upper leg", "chân trên"]],
  ["upperArm", ["cánh tay", "bắp tay", "tay trên", "upper arm", "tay", "arm"]],
  ["thigh", ["chân", "leg"]],
  ["head", ["đầu", "head", "mặt", "mắt", "face", "tóc", "hair", "cổ", "neck"]],
  ["chest", ["thân", "ngực", "body", "torso", "chest", "áo", "lưng"]],
  ["hips", ["hông", "hip", "hips", "pelvis", "quần", "eo"]],
];

/**
 * Names of things that contain the name of a body part, such as "mặt trời" (sun) and "mặt" (face). Layers with these
 * names aren't attached to bones.
 */
const MISLEADING_NAMES = [
  "mặt trời",
  "mặt trăng",
  "mặt đất",
  "mặt đường",
  "mặt nước",
  "mặt biển",
  "mặt bàn",
  "mặt nạ",
  "thân cây",
  "thân xe",
  "thân tàu",
  "đầu xe",
  "đầu tàu",
  "cổ chai",
  "lưng ghế",
  "áo mưa",
];

/** Hair, clothes and other things on a body. Their names may contain a body part, such as «Bao tay» (glove). */
const WORN_THINGS = [
  ...["áo", "tay áo", "cổ áo", "quần", "giày", "giầy", "shoe", "găng", "bao tay", "tất", "vớ", "khăn"],
  ...["mũ", "nón", "tóc", "hair", "băng", "kính", "vòng", "thắt lưng"],
];

/** The bone for each standard name of a body part. The names of limbs are given without their side. */
const BONE_BY_PART_NAME: Readonly<Record<string, string>> = {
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

const wordsOf = (name: string): string[] =>
  name
    .toLowerCase()
    .normalize("NFC")
    .split(/[_\-.,()\s]+/)
    .filter(Boolean);

/**
 * Whether a word that the user has written in a layer name is the known word `word`. The user may omit all accents,
 * but not use other accents: "cờ" (flag) isn't "cổ" (neck).
 */
const matchesWord = (written: string | undefined, word: string): boolean =>
  written === word || written === withoutAccents(word);

const containsPhrase = (name: readonly string[], phrase: readonly string[]): boolean =>
  name.some((_, i) => phrase.every((word, k) => matchesWord(name[i + k], word)));

const findEntry = (name: readonly string[], table: readonly Words[]): string | undefined =>
  table.find(([, phrases]) => phrases.some((phrase) => containsPhrase(name, phrase.split(" "))))?.[0];

function byStandard(name: string): string | null {
  const [, base = "", side = ""] = /^(.*?)(?:_([LR]))?$/.exec(App.CharRig?.partKey(name) ?? "") ?? [];
  const bone = (BONE_BY_PART_NAME[base] ?? "") + side;
  return BONE_BY_ID[bone] ? bone : null;
}

/**
 * Returns the layer's own name. The names of imported layers begin with the names of their groups, as in “Arm/Hand”.
 */
const ownName = (name: string): string => name.slice(name.lastIndexOf("/") + 1);

/**
 * Whether the name means something on a body, not a part of the body. Vietnamese names begin with the thing itself:
 * «Giày trái» is a shoe, «Chân trái mang giày» is a leg with a shoe.
 */
export function isWorn(name: string): boolean {
  const words = wordsOf(ownName(name));
  const start = words.findIndex((_, i) =>
    WORN_THINGS.some((thing) => thing.split(" ").every((word, k) => matchesWord(words[i + k], word))),
  );
  return start >= 0 && !findEntry(words.slice(0, start), PARTS);
}

export const naming = {
  nameToBone(name) {
    const words = wordsOf(ownName(name));
    if (words.some((word) => /^pivot(:|$)/.test(word))) return null;
    if (MISLEADING_NAMES.some((thing) => containsPhrase(words, thing.split(" ")))) return null;
    const part = findEntry(words, PARTS) ?? "";
    if (BONE_BY_ID[part]) return part;
    const bone = part + (findEntry(words, SIDES) ?? "");
    if (BONE_BY_ID[bone]) return bone;
    return words.every((word) => word === withoutAccents(word)) ? byStandard(name) : null;
  },
} satisfies Partial<SkeletonApi>;
