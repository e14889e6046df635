import { type DatabaseChange, writeChange } from "../shelf/writing";

/** A text that the worker keeps for later documents. */
export interface KeepOrder {
  number: number;
  text: string;
}

/** The document is to be put together from texts that the worker keeps, and from others. */
export interface DocumentOrder {
  id: number;
  parts: (number | string)[];
  /** Texts that no document needs any more. */
  forget: number[];
  /** Stores the document. Without it, the page gets a file. */
  write?: DatabaseChange;
}

export interface DocumentAnswer {
  id: number;
  file?: Blob;
  /** False: another window was quicker. */
  isWritten?: boolean;
  error?: unknown;
}

const texts = new Map<number, string>();

async function work({ parts, write }: DocumentOrder): Promise<Omit<DocumentAnswer, "id">> {
  const all = parts.map((part) => (typeof part === "number" ? texts.get(part)! : part));
  if (!write) return { file: new Blob(all) };
  const change = { ...write.change, text: all.join("") };
  return { isWritten: await writeChange({ ...write, change }) };
}

addEventListener("message", async ({ data }: MessageEvent<KeepOrder | DocumentOrder>) => {
  if ("text" in data) {
    texts.set(data.number, data.text);
    return;
  }
  for (const number of data.forget) texts.delete(number);
  const answer = await work(data).catch((error: unknown) => ({ error }));
  postMessage({ ...answer, id: data.id } satisfies DocumentAnswer);
});
