import type { DatabaseChange } from "../shelf/writing";
import type { DocumentText, RecordText } from "./document";
import type { DocumentAnswer, DocumentOrder, KeepOrder } from "./worker";
import TextWorker from "./worker?worker&inline";

/**
 * Worker that puts long documents together and writes them to the database, which would block the page for too long.
 * The worker keeps the texts of all layers and media, so the page only sends texts that have changed.
 */
let worker: Worker | undefined;
const numbers = new Map<RecordText, number>();
const pendingOrders = new Map<number, (answer?: DocumentAnswer) => void>();
let lastNumber = 0;

/** Stops the worker and frees its memory. Pending requests resolve with undefined. */
export function endWorker(): void {
  worker?.terminate();
  worker = undefined;
  numbers.clear();
  for (const answer of pendingOrders.values()) answer();
  pendingOrders.clear();
}

function startWorker(): Worker {
  const started = new TextWorker();
  started.onmessage = ({ data }: MessageEvent<DocumentAnswer>) => {
    pendingOrders.get(data.id)?.(data);
    pendingOrders.delete(data.id);
  };
  started.onerror = (event) => {
    event.preventDefault();
    endWorker();
  };
  return started;
}

function send(askWorker: KeepOrder | DocumentOrder): void {
  worker ??= startWorker();
  worker.postMessage(askWorker);
}

/**
 * Sends the text to the worker, unless the worker already has it. Returns the number under which the worker keeps the
 * text.
 */
export function handOver(text: RecordText): number {
  const known = numbers.get(text);
  if (known) return known;
  const number = ++lastNumber;
  numbers.set(text, number);
  send({ number, text: String(text) });
  text.letGo();
  return number;
}

async function askWorker(
  { parts }: DocumentText,
  write?: DatabaseChange,
): Promise<DocumentAnswer | undefined> {
  const used = new Set(parts);
  const unused = [...numbers].filter(([text]) => !used.has(text));
  for (const [text] of unused) numbers.delete(text);
  const numbered = parts.map((part) => (typeof part === "string" ? part : handOver(part)));
  const id = ++lastNumber;
  const answer = await new Promise<DocumentAnswer | undefined>((resolve) => {
    pendingOrders.set(id, resolve);
    send({ id, parts: numbered, forget: unused.map(([, number]) => number), write });
  });
  if (answer?.error) throw answer.error;
  return answer;
}

/**
 * Writes a project's document to the database, in a worker. Returns false if another window has changed the stored
 * project after this window last read or wrote it. Returns undefined if no worker can be started.
 */
export const writeInWorker = async (
  text: DocumentText,
  write: DatabaseChange,
): Promise<boolean | undefined> => (await askWorker(text, write))?.isWritten;

const files = new WeakMap<DocumentText, Promise<Blob>>();

export function fileOf(text: DocumentText): Promise<Blob> {
  const file = files.get(text) ?? askWorker(text).then((answer) => answer?.file ?? new Blob([String(text)]));
  files.set(text, file);
  return file;
}
