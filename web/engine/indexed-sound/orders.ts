import { noteStep } from "../../core/movement";
import { takingTurns } from "../../core/turns";
import { mayRead, replacementSignal } from "../exchange";
import { Media } from "../media/api";
import { currentFile } from "../media/moved";
import type { IndexedSound } from "./quick";
import type { IndexingAnswer, IndexingOrder } from "./worker";

/** Files are read one after another, so that other work isn't slowed down. */
const inTurn = takingTurns();

/** Milliseconds without work after which the worker is stopped, to free its memory. */
const IDLE_MS = 5000;
let worker: Worker | undefined;
let idleTimer: ReturnType<typeof setTimeout> | undefined;

function stopWorker(): void {
  clearTimeout(idleTimer);
  worker?.terminate();
  worker = undefined;
}

/**
 * Recognises MP3 and raw AAC files by their first bytes: a tag with the title and the like, or the mark of the first
 * packet.
 */
async function mayLackIndex(file: Blob): Promise<boolean> {
  // Players of these devices may not accept the copy.
  if (Media._isIOS()) return false;
  const [first = 0, second = 0, third] = new Uint8Array(await file.slice(0, 3).arrayBuffer());
  const hasTag = first === 0x49 && second === 0x44 && third === 0x33;
  return hasTag || (first === 0xff && second >= 0xe0) || /^audio\/(mpeg|aac)$/.test(file.type);
}

/** Resolves to undefined if a save is about to replace the file, which must not be read meanwhile. */
async function runInWorker(order: IndexingOrder): Promise<IndexedSound | null | undefined> {
  const { default: IndexingWorker } = await import("./worker?worker&inline");
  clearTimeout(idleTimer);
  worker ??= new IndexingWorker();
  const running = worker;
  const listening = new AbortController();
  try {
    return await new Promise((resolve, reject) => {
      const stop = () => {
        stopWorker();
        resolve(undefined);
      };
      replacementSignal().addEventListener("abort", stop, { signal: listening.signal });
      running.onerror = (event) => {
        event.preventDefault();
        stopWorker();
        reject(new Error(event.message));
      };
      running.onmessage = ({ data }: MessageEvent<IndexingAnswer>) => {
        noteStep();
        if ("sound" in data) resolve(data.sound);
        else if ("error" in data) reject(data.error);
      };
      running.postMessage(order);
    });
  } finally {
    listening.abort();
    idleTimer = setTimeout(stopWorker, IDLE_MS);
  }
}

/**
 * Finds the length of a sound file that has no index, and copies the sound into a file with an index if `copies` is
 * set. Resolves to null if the file needs no index.
 */
export async function indexSound(file: Blob, copies: boolean): Promise<IndexedSound | null> {
  await mayRead();
  if (!(await mayLackIndex(currentFile(file)))) return null;
  return inTurn(async () => {
    for (;;) {
      await mayRead();
      const sound = await runInWorker({ file: currentFile(file), copies });
      if (sound !== undefined) return sound;
    }
  });
}
