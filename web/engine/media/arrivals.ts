import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { isSameName } from "../../core/text";
import { takingTurns } from "../../core/turns";
import type { MediaKind, MediaMeta } from "../../model/media-item";
import { type IncomingMedium, Media, type MediaApi, type MediaArrivals } from "./api";
import { readable } from "./damage";

/** Up to this size whole files are compared. */
const WHOLE = 4_194_304;
/**
 * Of larger ones, so many pieces of this size all over the file: reading whole films would take minutes, and two
 * recordings of equal length may well begin and end with the same silence.
 */
const PIECES = 32;
const PIECE = 65_536;

async function sameRange(a: Blob, b: Blob, from: number, to: number): Promise<boolean> {
  const [x, y] = await Promise.all([a, b].map((file) => file.slice(from, to).arrayBuffer()));
  const other = new Uint8Array(y);
  return new Uint8Array(x).every((byte, i) => byte === other[i]);
}

async function sameBytes(a: Blob, b: Blob): Promise<boolean> {
  const { size } = a;
  if (size !== b.size) return false;
  try {
    if (size <= WHOLE) return await sameRange(a, b, 0, size);
    for (let i = 0; i < PIECES; i++) {
      const from = Math.floor(((size - PIECE) * i) / (PIECES - 1));
      if (!(await sameRange(a, b, from, from + PIECE))) return false;
    }
    return true;
  } catch {
    return false;
  }
}

/** The item of the open project that holds the same medium. */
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

/** A project that is opened again has the medium under the same id, and perhaps another one with the same bytes. */
const firstOf = (items: readonly MediaItem[], id: string): MediaItem[] =>
  [...items].sort((a, b) => Number(b.id === id) - Number(a.id === id));

function addItem(meta: MediaMeta, fields: Partial<MediaItem>): MediaItem {
  // The composition that this names is one of the source's own.
  const { asset: _asset, mime: _mime, svlComp: _comp, ...kept } = meta;
  const item: MediaItem = { ...kept, ...fields, id: `m${++Media._n}` };
  Media.items.set(item.id, item);
  return item;
}

function addFile({ meta, file }: IncomingMedium, content: BlobPart, group?: string): MediaItem {
  const name = meta.fileName || meta.name;
  const type = meta.mime || file!.type || Media.mimeOf(name, meta.kind);
  const own = new File([content], name, { type });
  const url = URL.createObjectURL(own);
  const item = addItem(meta, {
    group: meta.group || group,
    file: own,
    url,
    missing: false,
    size: own.size,
  });
  // The project panel shows it as soon as it is there.
  if (item.kind === "image" && !item.thumb)
    void Media._probe(item, true).then(() => App.emit("media:changed"));
  return item;
}

/**
 * A medium without its file is known by its name; else it keeps its place until the user finds the file. Where names
 * alone don't count, the size has to agree: cameras begin anew with their numbers.
 */
function standIn(meta: MediaMeta, named: boolean): MediaItem {
  const fits = ({ size, missing }: MediaItem) =>
    named || size === meta.size || Boolean(missing && !(size && meta.size));
  const known = Media.list().find(
    (item) => isSameName(item.name, meta.name) && item.kind === meta.kind && fits(item),
  );
  return known ?? addItem(meta, { missing: true });
}

async function take(
  list: readonly IncomingMedium[],
  { group, named = false }: { group?: string; named?: boolean },
): Promise<MediaArrivals> {
  const arrivals: MediaArrivals = { ids: new Map(), added: [], reused: 0 };
  const { items } = Media;
  for (const medium of list) {
    const { meta } = medium;
    const file = medium.file && (await readable(medium.file)) ? medium.file : null;
    const candidates = named ? Media.list().filter(isNamed(meta)) : firstOf(Media.list(), meta.id);
    const same = file && (await findAmong(candidates, file, meta.kind));
    const copy = file && !same ? await medium.copy?.() : null;
    if (items !== Media.items) throw new Error("dự án đã được thay bằng dự án khác");
    const item = same || (file ? addFile(medium, copy ?? file, group) : standIn(meta, named));
    if (same) arrivals.reused++;
    else if (file) arrivals.added.push(item);
    arrivals.ids.set(meta.id, item.id);
  }
  App.emit("media:changed");
  return arrivals;
}

/** Two that arrive at the same moment would not find each other's files. */
const inTurn = takingTurns();

export const arriving = {
  findSame: (file, kind) => findAmong(Media.list(), file, kind),

  bringIn: (list, options = {}) => inTurn(() => take(list, options)),
} satisfies Partial<MediaApi>;
