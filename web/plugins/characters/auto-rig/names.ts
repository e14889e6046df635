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

function partOf(name: string): PartName | null {
  const text = fold(name);
  const whole = standard(text) ?? standard(find(WHOLE, text) ?? "");
  if (whole) return whole;
  const [, head = "", side = ""] = SIDED.exec(text) ?? [];
  const limb = head.replace(/_+$/, "");
  return standard(`${find(LIMBS, limb) ?? limb}_${LEFT.includes(side) ? "L" : "R"}`);
}

function parseName(name: string): { part: PartName | null; guide: boolean } {
  // Groups stand in front of the name, and copies get a number behind it.
  const own = name
    .slice(name.lastIndexOf("/") + 1)
    .trim()
    .replace(/\s*\(\d+\)$/, "");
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
