import { pictureName } from "../../../core/formats";
import { withoutAccents } from "../../../core/text";
import type { CharRigApi, PartName } from "../auto-rig-api";
import { vocabulary } from "./parts";

type Aliases = Readonly<Record<string, string>>;

const WHOLE: Aliases = {
  hips: "hong",
  hip: "hong",
  pelvis: "hong",
  torso: "than",
  body: "than",
  chest: "than",
  head: "dau",
  hair_back: "toc_sau",
  back_hair: "toc_sau",
  hair_front: "toc_truoc",
  front_hair: "toc_truoc",
  hair: "toc_truoc",
  bangs: "toc_truoc",
  face: "mat",
};

/** Limb names without left or right, and the body part that each name means. */
const LIMBS: Aliases = {
  upper_arm: "tay_tren",
  arm_upper: "tay_tren",
  lower_arm: "tay_duoi",
  forearm: "tay_duoi",
  arm_lower: "tay_duoi",
  hand: "ban_tay",
  thigh: "dui",
  upper_leg: "dui",
  leg_upper: "dui",
  shin: "ong_chan",
  lower_leg: "ong_chan",
  calf: "ong_chan",
  leg_lower: "ong_chan",
  foot: "ban_chan",
  shoe: "ban_chan",
};

/**
 * Everyday Vietnamese names of body parts. Names of limbs are listed without the words for left and right. Some other
 * words differ from these names only in their accents: «giày» is a shoe, «giấy» is paper. So a layer's name must have
 * exactly these accents, or none at all.
 */
const EVERYDAY: Aliases = {
  "thân mình": "than",
  tóc: "toc_truoc",
  "tóc mái": "toc_truoc",
  "bắp tay": "tay_tren",
  "cánh tay trên": "tay_tren",
  "cánh tay dưới": "tay_duoi",
  "chân trên": "dui",
  "bắp đùi": "dui",
  "cẳng chân": "ong_chan",
  "bắp chân": "ong_chan",
  "chân dưới": "ong_chan",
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

/**
 * Converts the Vietnamese names of arms and legs that this program displays to its internal names. Both are written
 * without the side (left or right), so the names of the left parts are enough.
 */
const LABEL_NAMES: Aliases = Object.fromEntries(
  vocabulary.PARTS.filter((part) => part.endsWith("_L")).map((part) => [
    fold(vocabulary.LABEL[part]).replace(/_trai$/, ""),
    part.slice(0, -2),
  ]),
);

const EVERYDAY_NAMES: Aliases = Object.fromEntries(
  Object.entries(EVERYDAY).map(([name, part]) => [fold(name), part]),
);

/** All words with Vietnamese accents that occur in the names of body parts. */
const ACCENTED_WORDS = new Set(
  [...Object.values(vocabulary.LABEL), "trên dưới", ...Object.keys(EVERYDAY)].flatMap((name) =>
    name.toLowerCase().split(" "),
  ),
);

type Accents = "right" | "none" | "wrong";

/**
 * Tells how well the Vietnamese accents of a layer name fit a body part. «Mặt» is the face, «mat» has no accents and
 * may be the face, «Mắt» are the eyes.
 */
function accents(name: string): Accents {
  const words = ownName(name)
    .normalize("NFC")
    .toLowerCase()
    .split(/[\s\-._:]+/);
  const accented = words.filter((word) => word !== fold(word));
  if (!accented.length) return "none";
  return accented.every((word) => ACCENTED_WORDS.has(word)) ? "right" : "wrong";
}

const EXACT_NAMES: Aliases = { ...WHOLE, ...LABEL_NAMES, ...LIMBS };

function lookUpPart(name: string, names: Aliases): PartName | null {
  const text = fold(name);
  const whole = standard(text) ?? standard(lookUp(names, text) ?? "");
  if (whole) return whole;
  const [, head = "", side = ""] = SIDED.exec(text) ?? [];
  const limb = head.replace(/_+$/, "");
  return standard(`${lookUp(names, limb) ?? limb}_${LEFT.includes(side) ? "L" : "R"}`);
}

const everydayPartOf = (name: string): PartName | null =>
  accents(name) === "wrong" ? null : lookUpPart(name, EVERYDAY_NAMES);

const partOf = (name: string): PartName | null => lookUpPart(name, EXACT_NAMES) ?? everydayPartOf(name);

/**
 * Tells how well a layer name fits its body part. Returns "everyday" if the name is an everyday word for the part and
 * not one of the program's own names. Otherwise tells whether the name's Vietnamese accents are right.
 */
export function fitOf(layerName: string): Accents | "everyday" {
  const name = ownName(layerName);
  return !lookUpPart(name, EXACT_NAMES) && everydayPartOf(name) ? "everyday" : accents(name);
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
