import type { DatabaseChange } from "../shelf/writing";
import type { DocumentText, RecordText } from "./document";
import type { DocumentAnswer, DocumentOrder, KeepOrder } from "./worker";
import TextWorker from "./worker?worker&inline";

/**
 * To put a long document together and to hand it to the database takes the page longer than a hand waits. A worker does
 * both. It keeps the texts of layers and media, so that it only has to be told what has changed.
 */
let worker: Worker | undefined;
const numbers = new Map<RecordText, number>();
const orders = new Map<number, (answer?: DocumentAnswer) => void>();
let count = 0;

/** Also gives the memory back. Who still waits for an answer gets none. */
export function endWorker(): void {
  worker?.terminate();
  worker = undefined;
  numbers.clear();
  for (const answer of orders.values()) answer();
  orders.clear();
}

function startWorker(): Worker {
  const started = new TextWorker();
  started.onmessage = ({ data }: MessageEvent<DocumentAnswer>) => {
    orders.get(data.id)?.(data);
    orders.delete(data.id);
  };
  started.onerror = (event) => {
    event.preventDefault();
    endWorker();
  };
  return started;
}

function send(order: KeepOrder | DocumentOrder): void {
  worker ??= startWorker();
  worker.postMessage(order);
}

/** The number under which the worker knows the text. */
export function handOver(text: RecordText): number {
  const known = numbers.get(text);
  if (known) return known;
  const number = ++count;
  numbers.set(text, number);
  send({ number, text: String(text) });
  text.letGo();
  return number;
}

async function order({ parts }: DocumentText, write?: DatabaseChange): Promise<DocumentAnswer | undefined> {
  const used = new Set(parts);
  const unused = [...numbers].filter(([text]) => !used.has(text));
  for (const [text] of unused) numbers.delete(text);
  const numbered = parts.map((part) => (typeof part === "string" ? part : handOver(part)));
  const id = ++count;
  const answer = await new Promise<DocumentAnswer | undefined>((resolve) => {
    orders.set(id, resolve);
    send({ id, parts: numbered, forget: unused.map(([, number]) => number), write });
  });
  if (answer?.error) throw answer.error;
  return answer;
}

/** Stores a document; false when another window was quicker, undefined when no worker can be had. */
export const writeBeside = async (text: DocumentText, write: DatabaseChange): Promise<boolean | undefined> =>
  (await order(text, write))?.isWritten;

const files = new WeakMap<DocumentText, Promise<Blob>>();

export function fileOf(text: DocumentText): Promise<Blob> {
  const file = files.get(text) ?? order(text).then((answer) => answer?.file ?? new Blob([String(text)]));
  files.set(text, file);
  return file;
}
