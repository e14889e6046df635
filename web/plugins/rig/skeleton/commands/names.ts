import { App } from "../../../../core/app";
import { withoutAccents } from "../../../../core/text";
import type { SkeletonApi } from "../../skeleton-api";
import { BY } from "../figure/tables";

type Words = readonly [result: string, words: readonly string[]];

const SIDES: readonly Words[] = [
  ["L", ["trái", "left", "l"]],
  ["R", ["phải", "right", "r"]],
];

/**
 * Limbs come first and need a side. The first match decides, so that longer names win over the words in them: a hand
 * and a wrist over the arm, a knee («đầu gối») over the head.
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

/** Things of a scene that are called after parts of a body. */
const THINGS = [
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

const wordsOf = (name: string): string[] =>
  name
    .toLowerCase()
    .normalize("NFC")
    .split(/[_\-.,()\s]+/)
    .filter(Boolean);

/** Who writes accents means them: a flag («cờ») is no neck («cổ»). Who leaves them out is understood without. */
const isMeant = (written: string | undefined, word: string): boolean =>
  written === word || written === withoutAccents(word);

const holds = (name: readonly string[], phrase: readonly string[]): boolean =>
  name.some((_, i) => phrase.every((word, k) => isMeant(name[i + k], word)));

const found = (name: readonly string[], table: readonly Words[]): string | undefined =>
  table.find(([, phrases]) => phrases.some((phrase) => holds(name, phrase.split(" "))))?.[0];

function byStandard(name: string): string | null {
  const [, base = "", side = ""] = /^(.*?)(?:_([LR]))?$/.exec(App.CharRig?.partKey(name) ?? "") ?? [];
  const bone = (STANDARD[base] ?? "") + side;
  return BY[bone] ? bone : null;
}

export const naming = {
  nameToBone(name) {
    const words = wordsOf(name.slice(name.lastIndexOf("/") + 1));
    if (words.some((word) => /^pivot(:|$)/.test(word))) return null;
    if (THINGS.some((thing) => holds(words, thing.split(" ")))) return null;
    const part = found(words, PARTS) ?? "";
    if (BY[part]) return part;
    const bone = part + (found(words, SIDES) ?? "");
    if (BY[bone]) return bone;
    return words.every((word) => word === withoutAccents(word)) ? byStandard(name) : null;
  },
} satisfies Partial<SkeletonApi>;
