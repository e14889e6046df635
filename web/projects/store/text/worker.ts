import { type DatabaseChange, writeChange } from "../shelf/writing";

/** Message to the worker: cache this text under the number. Later messages contain only the number. */
export interface KeepOrder {
  number: number;
  text: string;
}

/**
 * Message to the worker: join the parts to one document. A number in `parts` stands for a text that the worker has
 * cached.
 */
export interface DocumentOrder {
  id: number;
  parts: (number | string)[];
  /**
   * Ids of cached texts that the worker may delete, because the layers or media that they describe were removed from
   * the project.
   */
  forget: number[];
  /**
   * The change of the database with which the worker stores the document. If omitted, the worker returns the document
   * as a file.
   */
  write?: DatabaseChange;
}

export interface DocumentAnswer {
  id: number;
  file?: Blob;
  /** False if another window has changed the project since it was read. */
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
