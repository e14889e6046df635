import { isPictureAddress } from "../../../core/picture-address";
import { withoutAccents } from "../../../core/text";
import { util } from "../../../core/util";
import type { MediaKind } from "../../../model/media-item";
import type { CharCategory, CharLibApi, CharPayload, ItemKind, LibraryItem } from "../library-api";

const CATS: Readonly<Record<CharCategory, string>> = { nguoi: "Người", dovat: "Đồ vật", khac: "Khác" };
const MEDIA_CATS: Readonly<Record<MediaKind, string>> = {
  image: "Hình ảnh",
  audio: "Âm thanh",
  video: "Video",
};
const PEOPLE = { chibi: "Chibi", real: "Người thật" };

const label = (table: Readonly<Record<string, string>>, key: string): string | undefined =>
  Object.hasOwn(table, key) ? table[key] : undefined;

export const kindOfCategory = (category: string): ItemKind =>
  label(MEDIA_CATS, category) ? "media" : "char";

export const itemKind = ({
  kind,
  category,
}: Pick<LibraryItem, "category"> & { kind?: ItemKind }): ItemKind =>
  kind === "media" ? "media" : kindOfCategory(category);

/** Returns the name of the item's category. The category `nguoi` contains people, `khac` contains everything else. */
export function catLabel(item: LibraryItem | null): string {
  if (!item) return CATS.khac;
  const { category, skeleton } = item;
  if (itemKind(item) === "media") return label(MEDIA_CATS, category) ?? "Media";
  if (category === "nguoi" && skeleton) return PEOPLE[skeleton] ?? CATS.nguoi;
  return label(CATS, category) ?? CATS.khac;
}

const fold = (text: string): string => withoutAccents(text).toLowerCase();

/** Returns a stored composition without entries that aren't layers; null if the value is no composition. */
function adoptComp(raw: unknown): object | null {
  if (!util.isRecord(raw) || !util.isRecord(raw["comp"]) || !Array.isArray(raw["layers"])) return null;
  return { ...raw, layers: raw["layers"].filter(util.isRecord) };
}

/**
 * Returns the valid content of a library item; null if it contains no composition. If the main composition is
 * missing, as in some older files, the first composition replaces it.
 */
function adoptPayload(payload: Partial<Record<string, unknown>>): CharPayload | null {
  const comps = util.isRecord(payload["comps"]) ? payload["comps"] : {};
  const all = Object.entries(comps).map(([key, one]) => [key, adoptComp(one)] as const);
  const validComps = Object.fromEntries(all.filter(([, one]) => one));
  const main = validComps[String(payload["main"])] ? payload["main"] : Object.keys(validComps)[0];
  return main ? ({ ...payload, comps: validComps, main } as unknown as CharPayload) : null;
}

/**
 * Converts an item from storage or from a file, and adds the fields that older versions and other programs leave out.
 * Returns null if the item has no usable content.
 *
 * Thumbnails must be data URLs. With any other address, showing the item would load a picture from a foreign server.
 */
export function adoptItem(raw: unknown): LibraryItem | null {
  if (!util.isRecord(raw) || typeof raw["id"] !== "string" || !util.isRecord(raw["payload"])) return null;
  const item = raw as unknown as LibraryItem;
  const { category, name, thumb, blobs, parts } = item;
  const payload = itemKind(item) === "media" ? item.payload : adoptPayload(raw["payload"]);
  if (!payload) return null;
  return {
    ...item,
    payload,
    category: typeof category === "string" ? category : "khac",
    kind: itemKind(item),
    fav: Boolean(item.fav),
    name: typeof name === "string" && name ? name : catLabel(item),
    thumb: isPictureAddress(thumb) ? thumb : "",
    parts: Array.isArray(parts) ? parts : [],
    blobs: util.isRecord(blobs) ? (blobs as LibraryItem["blobs"]) : {},
  };
}

export const kinds = {
  CATS,
  MEDIA_CATS,
  isMedia: (item) => Boolean(item && itemKind(item) === "media"),
  fold,
  nameMatch: (name, query) => fold(name).includes(fold(query)),
} satisfies Partial<CharLibApi>;
