/*
 * Turns loosely structured JSON into effect packs with a fixed shape, and stored packs back into
 * file content. `parsePack` reads the head first, then each effect with its recipe, keys and
 * values, and puts defaults where the input is unusable. `fileForm` and `buildPack` go the other
 * way and strip the fields that parsing copied from the pack into each effect.
 */
import { Formats } from "../../../core/formats";
import type { PropValue } from "../../../core/records";
import { util } from "../../../core/util";
import { Packs, textOf } from "../../../shell/packs";
import type {
  EffectAnchor,
  EffectChoice,
  EffectPack,
  EffectRecipe,
  PackedEffect,
  QuickEffect,
  RecipeKey,
  ValueSpec,
} from "../quick-fx-api";

/**
 * Reads and builds files with quick effects (ready-made animations, such as a fade). The files may come from other
 * people, so invalid values and unknown properties are dropped.
 */

export const FORMAT = "SVLEffectPack";
const MODES = ["linear", "ease", "easeIn", "easeOut", "hold"];
const ANCHORS = ["in", "out", "playhead"];

export const packs = new Packs({
  format: FORMAT,
  extension: Formats.fxExt,
  legacy: Formats.fxLegacy,
  pieces: "hiệu ứng",
  name: "Gói hiệu ứng",
  ownName: "Gói hiệu ứng của tôi",
  quotes: ['"', '"'],
  nameless: "goi-hieu-ung",
});

const { isRecord } = util;
/**
 * Accepts numbers and numeric strings: "0.5" gives 0.5, "x" gives undefined. `Number` would turn
 * "", null and false into 0, so these are refused first.
 */
const finite = (value: unknown): number | undefined =>
  value !== "" && value !== null && typeof value !== "boolean" && Number.isFinite(Number(value))
    ? Number(value)
    : undefined;

function readValue(raw: unknown): PropValue | undefined {
  // A bad component becomes 0 rather than being dropped, so the others keep their places: ["a", 2]
  // gives [0, 2].
  if (Array.isArray(raw)) return raw.length ? raw.map((v) => finite(v) ?? 0) : undefined;
  return typeof raw === "number" || typeof raw === "string" ? finite(raw) : undefined;
}

/**
 * A string or an unreadable value becomes "current", the layer's own value. A record loses its
 * unreadable fields instead: `{ add: NaN }` gives `{}`, which also leaves the layer's value alone.
 */
function readSpec(raw: unknown): ValueSpec {
  if (!isRecord(raw)) return (typeof raw === "string" ? undefined : readValue(raw)) ?? "current";
  const spec: Exclude<ValueSpec, string | number | number[]> = {};
  const [mul, add] = [readValue(raw.mul), readValue(raw.add)];
  if (mul !== undefined) spec.mul = mul;
  if (add !== undefined) spec.add = add;
  // An interpolation needs both ends; one alone is ignored. Each end is a spec of its own, so they
  // can nest.
  if (raw.from !== undefined && raw.to !== undefined) {
    spec.from = readSpec(raw.from);
    spec.to = readSpec(raw.to);
  }
  if (raw.scaleAround === true) spec.scaleAround = true;
  return spec;
}

/**
 * `t` is accepted in place of `at`. A negative place becomes 0, but there is no upper limit.
 */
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
    // Names such as "constructor" exist on every object and must not be used as properties.
    .filter(([prop, keys]) => Array.isArray(keys) && !(prop in Object.prototype))
    .map(([prop, keys]) => [prop, (keys as unknown[]).map(readKey)]);
  return { tracks: Object.fromEntries(lists), ...(colorOn === true && { colorOn }) };
}

function readEffect(raw: unknown, i: number, pack: Omit<EffectPack, "effects">): PackedEffect {
  const effect = isRecord(raw) ? raw : {};
  const { packId, packName, author: packAuthor, version: packVersion } = pack;
  return {
    id: packs.idOf(packId, effect, `fx${i + 1}`),
    name: textOf(effect.name) || `Hiệu ứng ${i + 1}`,
    category: textOf(effect.category) || "misc",
    duration: Math.max(0.05, finite(effect.duration) || 0.6),
    anchor: ANCHORS.includes(effect.anchor as string) ? (effect.anchor as EffectAnchor) : "playhead",
    intensity: finite(effect.intensity) ?? 1,
    description: textOf(effect.description),
    recipe: readRecipe(effect.recipe),
    packId,
    packName,
    packAuthor,
    packVersion,
  };
}

export function parsePack(raw: unknown): EffectPack<PackedEffect> {
  // Comes first because it refuses anything that isn't an effect pack, with a message that says
  // so.
  const head = packs.readHead(raw);
  const { effects, presets } = raw as { effects?: unknown; presets?: unknown };
  const list = packs.piecesOf(effects, presets);
  return { ...head, effects: packs.withUniqueIds(list.map((effect, i) => readEffect(effect, i, head))) };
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

/** Returns a stored pack in the format of pack files. */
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

export function buildPack(
  present: readonly EffectPack<PackedEffect>[],
  choice: EffectChoice = {},
): EffectPack {
  const { ids, packIds } = choice;
  const effects = present
    .filter((pack) => !packIds || packIds.includes(pack.packId))
    .flatMap((pack) => pack.effects)
    .filter((effect) => !ids || ids.includes(effect.id));
  const origins = new Set(effects.map((effect) => effect.packId));
  // With a single source the new pack keeps that pack's id, unless `choice.packId` is given, so
  // importing it can update the stored pack. With effects from several packs this is undefined and
  // the id comes from the name.
  const origin = packIds?.length === 1 ? packIds[0] : origins.size === 1 ? [...origins][0] : undefined;
  const head = packs.newHead({ ...choice, packId: choice.packId || origin }, "Gói hiệu ứng của tôi");
  return { ...head, effects: effects.map(bare) };
}
