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

/** For names without their side. */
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

const GUIDE = /^pivot\s*[:_-]\s*(.*)$/i;
const SIDED = /^(.+)(l|r|left|right|trai|phai)$/;
const LEFT = ["l", "left", "trai"];

const SWITCHED = /^Đổi hình:\s*/;
const COPY = /\s*\(\d+\)$/;

const find = (table: Aliases, name: string): string | undefined =>
  Object.hasOwn(table, name) ? table[name] : undefined;

const standard = (name: string): PartName | null => vocabulary.PARTS.find((part) => part === name) ?? null;

/** Without accents, in small letters, with "_" between the words. */
function fold(name: string): string {
  return withoutAccents(name)
    .trim()
    .replace(/[\s\-.]+/g, "_")
    .toLowerCase();
}

/** As this program itself calls the limbs. */
const LABELLED: Aliases = Object.fromEntries(
  vocabulary.PARTS.filter((part) => part.endsWith("_L")).map((part) => [
    fold(vocabulary.LABEL[part]).replace(/_trai$/, ""),
    part.slice(0, -2),
  ]),
);

/** All words that names of parts are spelled with. */
const SPELLED = new Set(
  [...Object.values(vocabulary.LABEL), "trên dưới"].flatMap((name) => name.toLowerCase().split(" ")),
);

/** How well the accents of a name fit a part: «Mặt» is the face, «mat» may be, and «Mắt» are the eyes. */
export function accents(name: string): "right" | "none" | "wrong" {
  const words = ownName(name)
    .normalize("NFC")
    .toLowerCase()
    .split(/[\s\-._:]+/);
  const accented = words.filter((word) => word !== fold(word));
  if (!accented.length) return "none";
  return accented.every((word) => SPELLED.has(word)) ? "right" : "wrong";
}

function partOf(name: string): PartName | null {
  const text = fold(name);
  const whole = standard(text) ?? standard(find(WHOLE, text) ?? "");
  if (whole) return whole;
  const [, head = "", side = ""] = SIDED.exec(text) ?? [];
  const limb = head.replace(/_+$/, "");
  return standard(`${find(LIMBS, limb) ?? find(LABELLED, limb) ?? limb}_${LEFT.includes(side) ? "L" : "R"}`);
}

/**
 * Groups stand in front of the name, and what a layer is made of: one with several pictures of a hand is that hand.
 * Copies get a number behind it, also behind the ending of a picture's file.
 */
const ownName = (name: string): string =>
  pictureName(name.trim().replace(SWITCHED, "").replace(COPY, "")).trim().replace(COPY, "");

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
