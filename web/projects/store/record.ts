import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { yieldToPage } from "../../core/turns";
import { Media } from "../../engine/media/api";
import { areReadable } from "../../engine/media/damage";
import type { MediaMeta } from "../../model/media-item";
import { Project, type ProjectJSON } from "../../model/project/api";
import { sharedJSON } from "../../model/project/format/save";
import type { PackageInfo } from "../file/api";
import { mediaEntry } from "../file/media-entry";
import { signatureOf, type TakenPicture, takePictures } from "../file/pictures";
import type { LibraryMediaRecord, LibraryProjectMeta } from "./api";
import { type PendingFile, pendingFile } from "./pending";
import { session } from "./session";
import { projectStorage } from "./shelf";
import { hasRoom, noRoom } from "./shortage";
import { mediaKey, newStamp } from "./store";
import { endWorker } from "./text/beside";
import { DocumentText, MIN_WORKER_LENGTH } from "./text/document";

/** The open project at the moment when a save starts. The user may go on editing while the save is written. */
export interface Snapshot {
  revision: number;
  json: ProjectJSON;
  media: { meta: MediaMeta; file?: Blob; entry: ReturnType<typeof mediaEntry> }[];
  pictures: TakenPicture[];
  /** Ids of media that were linked to another file since the last save. */
  replaced: Set<string>;
  /** Number of layers in all compositions. */
  layers: number;
  thumb: string | null;
}

export function takeSnapshot(thumb: string | null): Snapshot {
  const { replaced } = session;
  session.replaced = new Set();
  const media = Media.toJSON(true).map((meta) => {
    const item: MediaItem | undefined = Media.get(meta.id);
    return { meta, file: item?.file, entry: mediaEntry(item) };
  });
  const layers = Project.allLayers().length;
  const { revision } = App.state;
  const json = sharedJSON(media.map(({ meta }) => meta));
  return { revision, json, media, pictures: takePictures(json), replaced, layers, thumb };
}

/** Thrown when another window has changed or deleted the stored project since this page read it. */
export class RecordChanged extends Error {
  constructor(readonly found: LibraryProjectMeta | undefined) {
    super("Dự án đã đổi ở cửa sổ khác");
  }
}

interface Files {
  list: MediaMeta[];
  /**
   * Size in bytes of each file that the library contains or will contain for this project. The keys are the names
   * under which the library stores the files.
   */
  sizes: Map<string, number>;
  /** Name of each medium's file in a project package, by the medium's id in the project. */
  assets: Record<string, string>;
  /**
   * Signature of each drawing's picture, by the name under which the library stores the picture. If the signature has
   * changed, the picture must be stored again.
   */
  signatures: Record<string, string>;
  /** Files to write together with the document, by the names under which the library stores them. */
  writes: Map<string, LibraryMediaRecord>;
  /** New media that are copied after the document was written. */
  later: PendingFile[];
}

/**
 * Decides for each medium whether the stored copy can stay or the file must be written. A missing medium keeps its
 * stored copy.
 */
function arrangeFiles(id: string, known: LibraryProjectMeta | undefined, snapshot: Snapshot): Files {
  const files: Files = {
    list: [],
    sizes: new Map(),
    assets: {},
    signatures: {},
    writes: new Map(),
    later: [],
  };
  const keep = (meta: MediaMeta, asset: string, key: string, size: number) => {
    files.list.push({ ...meta, asset });
    files.sizes.set(key, size);
    files.assets[meta.id] = asset;
  };
  const keys = new Set(known?.media);
  for (const { meta, file, entry } of snapshot.media) {
    const key = mediaKey(id, meta.id);
    const stored = keys.has(key) ? known?.assets?.[meta.id] : undefined;
    if (file && entry) {
      const isOther = !keys.has(key) || (known?.msize && known.msize[key] !== file.size);
      const changed = isOther || snapshot.replaced.has(meta.id);
      const asset = changed ? entry.asset : (stored ?? entry.asset);
      keep({ ...meta, ...entry }, asset, key, file.size);
      const record = { blob: file, asset, mime: entry.mime, size: file.size };
      if (changed) files.later.push(pendingFile(id, key, meta.name, record));
    } else if (stored) keep(meta, stored, key, known?.msize?.[key] ?? 0);
    else files.list.push({ ...meta, missing: true } as MediaMeta);
  }
  return files;
}

/**
 * New media up to this total size (in bytes) are written together with the document, since that takes only a moment.
 */
const MAX_BYTES_WITH_DOCUMENT = 8 * 1_048_576;

/**
 * Moves small new media from `files.later` (copied in the background) to `files.writes` (written with the document),
 * up to `limit` bytes in total. Does so only if the media can be read and there is enough space.
 */
async function writeSmallMedia(files: Files, limit: number): Promise<void> {
  // If a medium has got a new file, a backup may still need the old one. The library then copies the old file before it
  // stores the new one, which would delay the document. So leave such media for later, unless all media must be written
  // now (`limit` is infinite).
  const keys = files.later.map(({ key }) => key);
  const held =
    keys.length && Number.isFinite(limit) ? await projectStorage.held?.(keys).catch(() => []) : undefined;
  const small: PendingFile[] = [];
  let sum = 0;
  for (const one of files.later) {
    if (sum + one.record.size > limit || held?.includes(one.key)) continue;
    sum += one.record.size;
    small.push(one);
  }
  if (!small.length || !(await hasRoom(sum))) return;
  const read = await areReadable(small.map(({ record }) => record.blob));
  const along = new Set(small.filter((_, i) => read[i]));
  for (const { key, record } of along) files.writes.set(key, record);
  files.later = files.later.filter((one) => !along.has(one));
}

/**
 * Adds the changed pictures of drawings to `writes`, the files to write. Each picture is a file of its own, so a
 * small change of the project doesn't rewrite all pictures.
 */
async function arrangePictures(
  id: string,
  known: LibraryProjectMeta | undefined,
  { pictures }: Snapshot,
  { sizes, signatures, writes }: Files,
): Promise<void> {
  for (const { name, file } of pictures) {
    const blob = await file;
    if (!blob) continue;
    const key = mediaKey(id, name);
    const signature = await signatureOf(blob);
    if (known?.msig?.[key] !== signature) {
      writes.set(key, { blob, asset: name, mime: "image/png", size: blob.size });
    }
    sizes.set(key, blob.size);
    signatures[key] = signature;
  }
}

function describe(
  id: string,
  known: LibraryProjectMeta | undefined,
  snapshot: Snapshot,
  files: Files,
  length: number,
) {
  const { name, duration, width, height, fps } = snapshot.json.comp;
  const now = Date.now();
  const present = snapshot.media.map(({ file, entry }) => (entry ? (file?.size ?? 0) : 0));
  const pictures = Object.keys(files.signatures).map((key) => files.sizes.get(key) ?? 0);
  const bytes = [...present, ...pictures].reduce((sum, size) => sum + size, 0);
  const meta: LibraryProjectMeta = {
    id,
    name: name || "Dự án",
    created: known?.created ?? now,
    modified: now,
    duration: duration || 0,
    width,
    height,
    fps,
    layers: snapshot.layers,
    size: length + bytes,
    media: [...files.sizes.keys()],
    msize: Object.fromEntries(files.sizes),
    msig: files.signatures,
    assets: files.assets,
    thumb: snapshot.thumb ?? known?.thumb ?? null,
    ver: App.version,
    kind: "json",
    stamp: newStamp(),
  };
  return meta;
}

/**
 * Milliseconds that are added to the cost of a save for each character of the document, if a worker writes the
 * document. The user doesn't wait for the worker, but it uses a processor core and the disk. After a save with a high
 * cost (`session.cost`), the next automatic save starts later.
 */
const WORKER_MS_PER_CHARACTER = 1e-5;

/**
 * Lets the page handle input between two steps of a save. A hidden page doesn't wait, because the browser may close it
 * at any moment.
 */
async function pause(): Promise<void> {
  if (!document.hidden) await yieldToPage();
}

/**
 * Saves the project in the library: its document and the changed pictures of drawings. Returns the project's new
 * description, and the media files that still have to be copied in the background.
 *
 * `known`: the description of the stored project, as this window last read or wrote it.
 *
 * `withSmallMedia`: also write small new media now instead of copying them later.
 */
export async function writeRecord(
  id: string,
  known: LibraryProjectMeta | undefined,
  snapshot: Snapshot,
  withSmallMedia: boolean,
): Promise<{ meta: LibraryProjectMeta; later: PendingFile[] }> {
  await pause();
  const files = arrangeFiles(id, known, snapshot);
  // The library stores some projects as a single file, for example imported ones. The first save replaces this file
  // by separate files for the document and the media. All media must be written now, because the single file is
  // deleted afterwards. If the disk is too full for them, `noRoom` throws an error, and the single file stays.
  const isPackage = known?.kind === "pkg";
  if (withSmallMedia || isPackage)
    await writeSmallMedia(files, isPackage ? Number.POSITIVE_INFINITY : MAX_BYTES_WITH_DOCUMENT);
  if (isPackage && files.later.length) noRoom();
  await arrangePictures(id, known, snapshot, files);
  await pause();
  const info: PackageInfo = { format: "svl", version: 1, app: App.version, library: true };
  const begun = performance.now();
  const documentText = new DocumentText({ ...snapshot.json, media: files.list, package: info });
  // For a long document, a worker joins the parts of `documentText` to one text, so that the user needn't wait. But a
  // hidden page may be closing, and then there is no time for a worker.
  const isLong = documentText.length > MIN_WORKER_LENGTH && !document.hidden;
  const text = isLong ? documentText : String(documentText);
  session.cost += performance.now() - begun + (isLong ? documentText.length * WORKER_MS_PER_CHARACTER : 0);
  if (isLong) await projectStorage.prepare?.(documentText);
  if (documentText.length <= MIN_WORKER_LENGTH) endWorker();
  const meta = describe(id, known, snapshot, files, text.length);
  await projectStorage.change(id, (found) => {
    if (Boolean(found) !== Boolean(known) || found?.stamp !== known?.stamp) throw new RecordChanged(found);
    return { meta, text, files: files.writes };
  });
  return { meta, later: files.later };
}
