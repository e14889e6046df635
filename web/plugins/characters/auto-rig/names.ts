import { pictureName } from "../../../core/formats";
import { withoutAccents } from "../../../core/text";
import type { CharRigApi, PartName } from "../auto-rig-api";
import { vocabulary } from "./parts";

type Aliases = Readonly<Record<string, string>>;

/** Further names that users give to body parts, and the part that each name means. */
const WHOLE: Aliases = {
  hips: "hong",
  hip: "hong",
  pelvis: "hong",
  torso: "than",
  body: "than",
  chest: "than",
  "thân mình": "than",
  head: "dau",
  "hair back": "toc_sau",
  "back hair": "toc_sau",
  "hair front": "toc_truoc",
  "front hair": "toc_truoc",
  hair: "toc_truoc",
  bangs: "toc_truoc",
  tóc: "toc_truoc",
  "tóc mái": "toc_truoc",
  face: "mat",
};

/**
 * Further names that users give to the parts of arms and legs, without left or right. An arm that is a single picture
 * counts as an upper arm (`tay_tren`).
 */
const LIMBS: Aliases = {
  "upper arm": "tay_tren",
  "arm upper": "tay_tren",
  tay: "tay_tren",
  "bắp tay": "tay_tren",
  "cánh tay trên": "tay_tren",
  "lower arm": "tay_duoi",
  forearm: "tay_duoi",
  "arm lower": "tay_duoi",
  "cánh tay dưới": "tay_duoi",
  hand: "ban_tay",
  thigh: "dui",
  "upper leg": "dui",
  "leg upper": "dui",
  chân: "dui",
  "chân trên": "dui",
  "bắp đùi": "dui",
  shin: "ong_chan",
  "lower leg": "ong_chan",
  calf: "ong_chan",
  "leg lower": "ong_chan",
  "cẳng chân": "ong_chan",
  "bắp chân": "ong_chan",
  "chân dưới": "ong_chan",
  foot: "ban_chan",
  shoe: "ban_chan",
  giày: "ban_chan",
  giầy: "ban_chan",
};

const GUIDE = /^pivot\s*[:_-]\s*(.*)$/i;
const SIDED = /^(.+)(l|r|left|right|trai|phai)$/;
const LEFT = ["l", "left", "trai"];

const SWITCH_LAYER_PREFIX = /^Đổi hình:\s*/;
const COPY_NUMBER = /\s*\(\d+\)$/;

const lookUp = (table: Aliases, name: string): string | undefined =>
  Object.hasOwn(table, name) ? table[name] : undefined;

const standard = (name: string): PartName | null => vocabulary.PARTS.find((part) => part === name) ?? null;

/** Returns the name in lower case without accents, with "_" between the words. */
function fold(name: string): string {
  return withoutAccents(name)
    .trim()
    .replace(/[\s\-.]+/g, "_")
    .toLowerCase();
}

const folded = (names: Aliases): Aliases =>
  Object.fromEntries(Object.entries(names).map(([name, part]) => [fold(name), part]));

const WHOLE_NAMES = folded(WHOLE);

/**
 * All names of the parts of arms and legs: those in `LIMBS`, and the Vietnamese names that this program displays. They
 * don't contain the side (left or right), so the displayed names of the left parts are enough.
 */
const LIMB_NAMES: Aliases = {
  ...folded(LIMBS),
  ...Object.fromEntries(
    vocabulary.PARTS.filter((part) => part.endsWith("_L")).map((part) => [
      fold(vocabulary.LABEL[part]).replace(/_trai$/, ""),
      part.slice(0, -2),
    ]),
  ),
};

/** All words with Vietnamese accents that occur in the names of body parts. */
const ACCENTED_WORDS = new Set(
  [...Object.values(vocabulary.LABEL), ...Object.keys(WHOLE), ...Object.keys(LIMBS)].flatMap((name) =>
    name.toLowerCase().split(" "),
  ),
);

/** Returns the words of a layer name in lower case, without the names of groups. */
export const wordsOf = (name: string): string[] =>
  ownName(name)
    .normalize("NFC")
    .toLowerCase()
    .split(/[\s\-._:]+/)
    .filter(Boolean);

/**
 * Tells how well the Vietnamese accents of a layer name fit a body part. «Mặt» is the face, «mat» has no accents and
 * may be the face, «Mắt» are the eyes.
 */
export function accents(name: string): "right" | "none" | "wrong" {
  const accented = wordsOf(name).filter((word) => word !== fold(word));
  if (!accented.length) return "none";
  return accented.every((word) => ACCENTED_WORDS.has(word)) ? "right" : "wrong";
}

function partOf(name: string): PartName | null {
  const text = fold(name);
  const whole = standard(text) ?? standard(lookUp(WHOLE_NAMES, text) ?? "");
  if (whole) return whole;
  const [, head = "", side = ""] = SIDED.exec(text) ?? [];
  const limb = head.replace(/_+$/, "");
  return standard(`${lookUp(LIMB_NAMES, limb) ?? limb}_${LEFT.includes(side) ? "L" : "R"}`);
}

/**
 * Returns a layer's name without group names, copy numbers and the prefix "Đổi hình:". The program writes this prefix
 * before the names of layers that show one of several pictures.
 *
 * The copy number may stand before or after the ending of the picture's file name.
 */
const ownName = (name: string): string =>
  pictureName(name.trim().replace(SWITCH_LAYER_PREFIX, "").replace(COPY_NUMBER, ""))
    .trim()
    .replace(COPY_NUMBER, "");

function parseName(name: string): { part: PartName | null; guide: boolean } {
  const own = ownName(name);
  const guide = GUIDE.exec(own);
  return { part: partOf(guide ? guide[1]! : own), guide: Boolean(guide) };
}

export const naming = {
  parseName,

  partKey(name) {
    const { part, guide } = parseName(name);
    return guide ? null : part;
  },
} satisfies Partial<CharRigApi>;
