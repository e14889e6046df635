import type { PropValue } from "../../../core/records";
import { withoutAccents } from "../../../core/text";
import { util } from "../../../core/util";
import type {
  EffectAnchor,
  EffectPack,
  EffectRecipe,
  PackChoice,
  PackedEffect,
  QuickEffect,
  RecipeKey,
  ValueSpec,
} from "../quick-fx-api";

/** Reading and building of packs. They come from strangers: what is no number or no property stays out. */

export const FORMAT = "SVLEffectPack";
const MODES = ["linear", "ease", "easeIn", "easeOut", "hold"];
const ANCHORS = ["in", "out", "playhead"];
const NO_SLUG = "goi-hieu-ung";

const { isRecord } = util;
const text = (value: unknown): string => (value === undefined || value === null ? "" : String(value));
const finite = (value: unknown): number | undefined =>
  value !== "" && value !== null && typeof value !== "boolean" && Number.isFinite(Number(value))
    ? Number(value)
    : undefined;

/** The letters and digits of a text, joined by dashes; empty when there are none. */
function bareSlug(value: string): string {
  return withoutAccents(value.toLowerCase())
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
}

export const slugify = (value: string): string => bareSlug(value) || NO_SLUG;

function readValue(raw: unknown): PropValue | undefined {
  if (Array.isArray(raw)) return raw.length ? raw.map((v) => finite(v) ?? 0) : undefined;
  return typeof raw === "number" || typeof raw === "string" ? finite(raw) : undefined;
}

function readSpec(raw: unknown): ValueSpec {
  if (!isRecord(raw)) return (typeof raw === "string" ? undefined : readValue(raw)) ?? "current";
  const spec: Exclude<ValueSpec, string | number | number[]> = {};
  const [mul, add] = [readValue(raw.mul), readValue(raw.add)];
  if (mul !== undefined) spec.mul = mul;
  if (add !== undefined) spec.add = add;
  if (raw.from !== undefined && raw.to !== undefined) {
    spec.from = readSpec(raw.from);
    spec.to = readSpec(raw.to);
  }
  if (raw.scaleAround === true) spec.scaleAround = true;
  return spec;
}

function readKey(raw: unknown): RecipeKey {
  const { at, t, v, interp, smooth } = isRecord(raw) ? raw : {};
  return {
    at: Math.max(0, finite(at) ?? finite(t) ?? 0),
    v: readSpec(v),
    ...(MODES.includes(interp as string) && { interp: interp as RecipeKey["interp"] }),
    ...(smooth === false && { smooth }),
  };
}

export function readRecipe(raw: unknown): EffectRecipe {
  const { tracks, colorOn } = isRecord(raw) ? raw : {};
  const lists = Object.entries(isRecord(tracks) ? tracks : {})
    // Names that every object has would reach further than the layer's keyframes.
    .filter(([prop, keys]) => Array.isArray(keys) && !(prop in Object.prototype))
    .map(([prop, keys]) => [prop, (keys as unknown[]).map(readKey)]);
  return { tracks: Object.fromEntries(lists), ...(colorOn === true && { colorOn }) };
}

function readEffect(raw: unknown, i: number, pack: Omit<EffectPack, "effects">): PackedEffect {
  const effect = isRecord(raw) ? raw : {};
  const { packId, packName, author: packAuthor, version: packVersion } = pack;
  const own = text(effect.id) || text(effect.slug) || bareSlug(text(effect.name)) || `fx${i + 1}`;
  return {
    id: own.startsWith(`${packId}:`) ? own : `${packId}:${own.split(":").at(-1)}`,
    name: text(effect.name) || `Hiệu ứng ${i + 1}`,
    category: text(effect.category) || "misc",
    duration: Math.max(0.05, finite(effect.duration) || 0.6),
    anchor: ANCHORS.includes(effect.anchor as string) ? (effect.anchor as EffectAnchor) : "playhead",
    intensity: finite(effect.intensity) ?? 1,
    description: text(effect.description),
    recipe: readRecipe(effect.recipe),
    packId,
    packName,
    packAuthor,
    packVersion,
  };
}

/** Two effects of one name would be one to the buttons that apply and delete them. */
function toldApart(effects: PackedEffect[]): PackedEffect[] {
  const taken = new Set<string>();
  return effects.map((effect) => {
    let { id } = effect;
    for (let i = 2; taken.has(id); i++) id = `${effect.id}-${i}`;
    taken.add(id);
    return { ...effect, id };
  });
}

export function parsePack(raw: unknown): EffectPack<PackedEffect> {
  if (!isRecord(raw) || raw.format !== FORMAT) throw new Error("Không phải tệp gói hiệu ứng .kivfx / .svlfx");
  const name = text(raw.packName);
  const head = {
    format: FORMAT,
    version: finite(raw.version) || 1,
    packId: text(raw.packId) || slugify(name),
    packName: name || "Gói hiệu ứng",
    author: text(raw.author),
    description: text(raw.description),
    createdAt: text(raw.createdAt) || new Date().toISOString(),
  };
  const list = [raw.effects, raw.presets].find((one) => Array.isArray(one) && one.length) as
    | unknown[]
    | undefined;
  if (!list) throw new Error("Gói không có hiệu ứng nào");
  return { ...head, effects: toldApart(list.map((effect, i) => readEffect(effect, i, head))) };
}

const bare = ({
  id,
  name,
  category,
  duration,
  anchor,
  intensity,
  description,
  recipe,
}: QuickEffect): QuickEffect => ({
  id,
  name,
  category,
  duration,
  anchor,
  intensity,
  description,
  recipe,
});

/** A stored pack as files hold it. */
export const fileForm = (pack: EffectPack): EffectPack => ({
  format: FORMAT,
  version: pack.version || 1,
  packId: pack.packId,
  packName: pack.packName,
  author: pack.author,
  description: pack.description,
  createdAt: pack.createdAt || new Date().toISOString(),
  effects: pack.effects.map(bare),
});

export function buildPack(packs: readonly EffectPack<PackedEffect>[], choice: PackChoice = {}): EffectPack {
  const { ids, packIds, author, description } = choice;
  const effects = packs
    .filter((pack) => !packIds || packIds.includes(pack.packId))
    .flatMap((pack) => pack.effects)
    .filter((effect) => !ids || ids.includes(effect.id));
  const packName = choice.packName?.trim() || "Gói hiệu ứng của tôi";
  const origins = new Set(effects.map((effect) => effect.packId));
  const origin = packIds?.length === 1 ? packIds[0] : origins.size === 1 ? [...origins][0] : undefined;
  return {
    format: FORMAT,
    version: 1,
    packId: choice.packId || origin || slugify(packName),
    packName,
    author: author || "Selvaro",
    description: description || "",
    createdAt: new Date().toISOString(),
    effects: effects.map(bare),
  };
}
