import type { MediaItem } from "../../core/records";
import { Media } from "../../engine/media/api";
import type { ZipReader } from "../../engine/zip/api";
import type { MediaMeta } from "../../model/media-item";
import { inMemory } from "./read";

/** How much of both ends is compared; reading whole films would take minutes. */
const ENDS = 65_536;

export interface MergedMedia {
  /** From the media ids in the file to those in the project. */
  ids: Map<string, string>;
  added: MediaItem[];
  reused: number;
}

async function sameRange(a: Blob, b: Blob, from: number, to: number): Promise<boolean> {
  const [x, y] = await Promise.all([a, b].map((file) => file.slice(from, to).arrayBuffer()));
  const other = new Uint8Array(y);
  return new Uint8Array(x).every((byte, i) => byte === other[i]);
}

async function sameBytes(a: Blob, b: Blob): Promise<boolean> {
  const { size } = a;
  if (size !== b.size) return false;
  try {
    return (await sameRange(a, b, 0, ENDS)) && (await sameRange(a, b, Math.max(0, size - ENDS), size));
  } catch {
    return false;
  }
}

/** The item of the open project that holds the same medium. */
async function findDup(meta: MediaMeta, file: Blob): Promise<MediaItem | undefined> {
  const fileName = meta.fileName || meta.name;
  for (const item of Media.list()) {
    if (item.missing || !item.file || item.kind !== meta.kind || item.file.size !== file.size) continue;
    const named = item.name === meta.name || (item.file as Partial<File>).name === fileName;
    if (named && (await sameBytes(item.file, file))) return item;
  }
  return undefined;
}

function addItem(meta: MediaMeta, fields: Partial<MediaItem>): MediaItem {
  // The composition that this names is one of the file's own.
  const { asset: _asset, mime: _mime, svlComp: _comp, ...kept } = meta;
  const item: MediaItem = { ...kept, ...fields, id: `m${++Media._n}` };
  Media.items.set(item.id, item);
  return item;
}

function addFile(meta: MediaMeta, content: BlobPart, type: string, group: string): MediaItem {
  const file = new File([content], meta.fileName || meta.name, { type });
  const url = URL.createObjectURL(file);
  return addItem(meta, { group: meta.group || group, file, url, missing: false, size: file.size });
}

/** Brings the file's media into the open project, those that it holds already by their own items. */
export async function mergeMedia(
  list: readonly MediaMeta[],
  zip: ZipReader,
  group: string,
): Promise<MergedMedia> {
  const merged: MergedMedia = { ids: new Map(), added: [], reused: 0 };
  const { items } = Media;
  for (const meta of list) {
    const { asset } = meta;
    if (!asset || !zip.has(asset)) {
      const known = Media.list().find((item) => item.name === meta.name && item.kind === meta.kind);
      merged.ids.set(meta.id, (known ?? addItem(meta, { missing: true })).id);
      continue;
    }
    const type = meta.mime || Media.mimeOf(meta.fileName || asset || meta.name, meta.kind);
    const slice = zip.blob(asset, type);
    const same = await findDup(meta, slice);
    const bytes = same ? null : await inMemory(zip, meta);
    if (items !== Media.items) throw new Error("dự án đã được thay bằng dự án khác");
    const item = same ?? addFile(meta, bytes ?? slice, type, group);
    if (same) merged.reused++;
    else merged.added.push(item);
    merged.ids.set(meta.id, item.id);
  }
  return merged;
}
