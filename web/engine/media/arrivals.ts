import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { isSameName } from "../../core/text";
import { takingTurns } from "../../core/turns";
import type { MediaKind, MediaMeta } from "../../model/media-item";
import { UI } from "../../ui/api";
import { ENDLESS_PICTURE, isEndlessPicture } from "../svg/check";
import { type IncomingMedium, Media, type MediaApi, type MediaArrivals } from "./api";
import { readable } from "./damage";
import { noteSameContainer } from "./moved";

/** Files up to this size, in bytes, are compared completely. */
const MAX_WHOLE_BYTES = 4_194_304;
/**
 * Files with more than `MAX_WHOLE_BYTES` are compared only at this many places, spread over the whole file. Reading
 * whole films would take minutes. The beginning and the end alone aren't enough, as recordings often have the same
 * silence there.
 */
const SAMPLE_COUNT = 32;
const SAMPLE_BYTES = 65_536;

async function sameRange(a: Blob, b: Blob, from: number, to: number): Promise<boolean> {
  const [x, y] = await Promise.all([a, b].map((file) => file.slice(from, to).arrayBuffer()));
  const other = new Uint8Array(y);
  return new Uint8Array(x).every((byte, i) => byte === other[i]);
}

/** Returns where files of this size are compared: the first and last byte of each part. */
function comparedParts(size: number): [from: number, to: number][] {
  if (size <= MAX_WHOLE_BYTES) return [[0, size]];
  return Array.from({ length: SAMPLE_COUNT }, (_, i) => {
    const from = Math.floor(((size - SAMPLE_BYTES) * i) / (SAMPLE_COUNT - 1));
    return [from, from + SAMPLE_BYTES];
  });
}

/** Whether two files are the same. Large files are compared only in places. */
export async function sameBytes(a: Blob, b: Blob): Promise<boolean> {
  if (a.size !== b.size) return false;
  try {
    for (const [from, to] of comparedParts(a.size)) if (!(await sameRange(a, b, from, to))) return false;
    return true;
  } catch {
    return false;
  }
}

/**
 * Returns the parts of a file that `sameBytes` compares. With them, a copy of the file can still be recognised when the file
 * itself is gone.
 */
export async function sampleOf(file: Blob): Promise<Blob> {
  const parts = comparedParts(file.size).map(([from, to]) => file.slice(from, to).arrayBuffer());
  return new Blob(await Promise.all(parts));
}

/** Returns the item that contains the same bytes as the file. */
async function findAmong(
  items: readonly MediaItem[],
  file: Blob,
  kind: MediaKind,
): Promise<MediaItem | undefined> {
  for (const item of items) {
    if (item.missing || !item.file || item.kind !== kind) continue;
    if (await sameBytes(item.file, file)) return item;
  }
  return undefined;
}

const isNamed =
  ({ name, fileName }: MediaMeta) =>
  (item: MediaItem) =>
    isSameName(item.name, name) ||
    isSameName((item.file as Partial<File> | undefined)?.name, fileName || name);

/** Moves the item with this id to the front, so that it is preferred if several items contain the same file. */
const sortedByMatch = (items: readonly MediaItem[], id: string): MediaItem[] =>
  [...items].sort((a, b) => Number(b.id === id) - Number(a.id === id));

function addItem(meta: MediaMeta, fields: Partial<MediaItem>): MediaItem {
  // `svlComp` is the id of a composition in the project from which the medium was copied. It has no meaning in this
  // project.
  const { asset: _asset, mime: _mime, svlComp: _comp, ...kept } = meta;
  const item: MediaItem = { ...kept, ...fields, id: `m${++Media._n}` };
  Media.items.set(item.id, item);
  return item;
}

const typeOf = ({ meta, file }: IncomingMedium): string =>
  meta.mime || file?.type || Media.mimeOf(meta.fileName || meta.name, meta.kind);

/**
 * Returns the medium's file. Returns null if the file can't be read, or if it is an SVG picture with so many nested
 * shapes that drawing it would never end.
 */
async function usableFile(medium: IncomingMedium): Promise<Blob | null> {
  const { meta, file } = medium;
  if (!file || !(await readable(file))) return null;
  if (!(await isEndlessPicture(file, typeOf(medium)))) return file;
  UI.toast(`Không đọc được tệp: ${meta.name} (${ENDLESS_PICTURE})`, "error");
  return null;
}

function addFile(medium: IncomingMedium, content: BlobPart, group?: string): MediaItem {
  const { meta } = medium;
  const name = meta.fileName || meta.name;
  const type = typeOf(medium);
  const own = new File([content], name, { type });
  if (content instanceof Blob) noteSameContainer(own, content);
  const url = URL.createObjectURL(own);
  const item = addItem(meta, {
    group: meta.group || group,
    file: own,
    url,
    missing: false,
    size: own.size,
  });
  // The project panel shows new media at once, so the thumbnail is made now.
  if (item.kind === "image" && !item.thumb)
    void Media._probe(item, true).then(() => App.emit("media:changed"));
  return item;
}

/**
 * Returns an item for a medium whose file is missing. This is an existing item with the same name, or a new one that
 * waits until the user finds the file.
 *
 * Unless `named` is set, the size must match as well, because cameras use the same file names again and again.
 */
function itemWithoutFile(meta: MediaMeta, named: boolean): MediaItem {
  const fits = ({ size, missing }: MediaItem) =>
    named || size === meta.size || Boolean(missing && !(size && meta.size));
  const known = Media.list().find(
    (item) => isSameName(item.name, meta.name) && item.kind === meta.kind && fits(item),
  );
  return known ?? addItem(meta, { missing: true });
}

async function addMedia(
  list: readonly IncomingMedium[],
  { group, named = false }: { group?: string; named?: boolean },
): Promise<MediaArrivals> {
  const arrivals: MediaArrivals = { ids: new Map(), added: [], reused: 0 };
  const { items } = Media;
  for (const medium of list) {
    const { meta } = medium;
    const file = await usableFile(medium);
    const candidates = named ? Media.list().filter(isNamed(meta)) : sortedByMatch(Media.list(), meta.id);
    const same = file && (await findAmong(candidates, file, meta.kind));
    const copy = file && !same ? await medium.copy?.() : null;
    if (items !== Media.items) throw new Error("dự án đã được thay bằng dự án khác");
    const item = same || (file ? addFile(medium, copy ?? file, group) : itemWithoutFile(meta, named));
    if (same) arrivals.reused++;
    else if (file) arrivals.added.push(item);
    arrivals.ids.set(meta.id, item.id);
  }
  App.emit("media:changed");
  return arrivals;
}

/** Adds media one after another. If two were added at the same time, equal files wouldn't be noticed. */
const inTurn = takingTurns();

export const arriving = {
  findSame: (file, kind) => findAmong(Media.list(), file, kind),

  bringIn: (list, options = {}) => inTurn(() => addMedia(list, options)),
} satisfies Partial<MediaApi>;
