import { mayRead } from "../exchange";
import { Media } from "../media/api";
import { currentFile } from "../media/moved";
import { fileBoxes } from "../mp4/boxes";
import { FileWorker } from "./file-worker";
import type { FillingOrder } from "./gapless-worker";
import type { CopyPlace, IndexedSound, IndexingReports, SoundMark } from "./quick";
import QuickWorker from "./quick-worker?worker&inline";
import type { IndexingOrder } from "./worker";

const newQuickWorker = () => new FileWorker<IndexingOrder>(async () => ({ default: QuickWorker }));
/**
 * These workers copy most sound files. Recordings of several hours have a worker of their own, so that no song has to
 * wait for them.
 */
const [songWorker, recordingWorker] = [newQuickWorker(), newQuickWorker()];
/** Reads unusual sound files, which the workers for usual files can't read. This takes longer. */
const thoroughWorker = new FileWorker<IndexingOrder>(() => import("./worker?worker&inline"));
/** Copies sounds with gaps, and fills the gaps with silence. */
const gapWorker = new FileWorker<FillingOrder>(() => import("./gapless-worker?worker&inline"));

/** The first packet of a Vorbis sound begins with this text, behind the head of the first page of an Ogg file. */
const VORBIS = "\x01vorbis";
const OGG_HEAD_BYTES = 28;

/** Moves this sound file to the front of the queues of files to be copied, because the user wants to hear it now. */
export function hurry(file: Blob): void {
  for (const { queue } of [songWorker, recordingWorker, thoroughWorker]) queue.hurry(file);
  // The worker for recordings is busy with the whole file. So the worker for songs copies the part of the recording
  // that the user wants to hear. Start this worker now, so that it is ready in time.
  if (file.size > MAX_SONG_BYTES) void songWorker.prepare();
}

/**
 * Whether a sound file may have no index. That is the case for MP3, raw AAC and Ogg Vorbis files, which are
 * recognised by their first bytes. MP3 and AAC files begin with a tag, which contains the title and the like, or with
 * the first packet. A tag begins with the letters "ID3", a packet with eleven set bits.
 */
async function mayLackIndex(file: Blob): Promise<boolean> {
  // Don't read the file if its type is known: while a project is being opened, even reading a few bytes takes long.
  if (/^audio\/(mpeg|aac)$/.test(file.type)) return true;
  const head = new Uint8Array(await file.slice(0, OGG_HEAD_BYTES + VORBIS.length).arrayBuffer());
  const [first = 0, second = 0, third] = head;
  const hasTag = first === 0x49 && second === 0x44 && third === 0x33;
  const isVorbis = String.fromCharCode(...head.subarray(OGG_HEAD_BYTES)) === VORBIS;
  return isVorbis || hasTag || (first === 0xff && second >= 0xe0);
}

/** Files with more bytes than this are recordings rather than songs. */
export const MAX_SONG_BYTES = 24 * 1024 * 1024;

/** Number of top-level boxes in which the description of an MP4 file is looked for. */
const MAX_BOXES = 20;

/**
 * Whether an MP4 file begins with silence (lead-in) whose length is only stored in the text `iTunSMPB`, beside texts
 * such as the title. Browsers leave out this silence if they play the file from its beginning, but not after a jump,
 * which makes the sound late.
 */
async function hasNotedLeadIn(file: Blob): Promise<boolean> {
  if ((await file.slice(4, 8).text()) !== "ftyp") return false;
  for await (const { type, body, end } of fileBoxes(file, MAX_BOXES)) {
    if (type !== "moov") continue;
    const description = new TextDecoder("latin1").decode(await file.slice(body, end).arrayBuffer());
    return description.includes("iTunSMPB") && !description.includes("elst");
  }
  return false;
}

/**
 * Copies a sound file without an index into a file that has one, and finds the exact length of the sound. Resolves to
 * null if the file needs no index.
 *
 * `storageFor` tells where the copy is stored. It is called right before the file is read. `isUrgent`: whether the user
 * waits for the copy. `reports`: functions that are called during the work. Pass them if the length matters more than
 * the copy: unusual files, which take long to copy, are then only measured.
 */
export async function indexSound(
  file: Blob,
  storageFor: (isUrgent: boolean) => CopyPlace,
  reports?: Partial<IndexingReports>,
): Promise<IndexedSound | null> {
  await mayRead();
  // iPhones and iPads may be unable to play the copy that would be made here, so they play the original file.
  if (Media._isIOS()) return null;
  const savedFile = currentFile(file);
  if (!((await mayLackIndex(savedFile)) || (await hasNotedLeadIn(savedFile)))) return null;
  const worker = file.size > MAX_SONG_BYTES ? recordingWorker : songWorker;
  const order = (current: Blob) => ({ file: current, place: storageFor(worker.queue.isUrgent(file)) });
  const sound = await worker.run(file, order, reports);
  return (
    sound ?? thoroughWorker.run(file, (current) => ({ file: current, place: reports ? "none" : "disk" }))
  );
}

/** Copies only the part of a recording that begins at `from`, a place in the file whose time is known. */
export const copyPart = (file: Blob, from: SoundMark): Promise<IndexedSound | null> =>
  songWorker.run(file, (current) => ({ file: current, place: "memory", from }));

/**
 * Copies the sound of a film or sound file, and fills its gaps with silence. Resolves to null if that isn't possible.
 * `hasKnownGaps`: whether the sound is known to have gaps. If not, it is searched, and only copied if it has gaps.
 */
export async function fillGaps(file: Blob, hasKnownGaps: boolean): Promise<IndexedSound | null> {
  await mayRead();
  // Gaps in a sound are found by the times of its packets. Files without an index contain no such times.
  if (Media._isIOS() || (await mayLackIndex(currentFile(file)))) return null;
  return gapWorker.run(file, (current) => ({ file: current, hasKnownGaps }));
}
