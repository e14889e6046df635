import { isEndless } from "./svg/effort";
import { crcUpdate } from "./zip/crc";

/** Asks the worker for the checksum of a part of a file. */
export interface ChecksumOrder {
  source: Blob;
  from: number;
  to: number;
  /** Checksum of the bytes before this part, if the file is read in several parts. */
  before?: number;
}

/** Asks the worker whether each of these files can be read. */
export interface ReadabilityOrder {
  files: Blob[];
}

/** Asks the worker whether a browser could show this SVG file in a reasonable time. */
export interface PictureOrder {
  svg: Blob;
}

export type FileCheckOrder = { id: number } & (ChecksumOrder | ReadabilityOrder | PictureOrder);

export interface FileCheckAnswer {
  id: number;
  crc?: number;
  /** Answer to a `ReadabilityOrder`: whether each of the files can be read. */
  readable?: boolean[];
  /** Answer to a `PictureOrder`: whether the SVG file would take so long to draw that the page would seem to hang. */
  isEndless?: boolean;
  error?: unknown;
}

const READ_BYTES = 4 * 1024 * 1024;

async function checksumOf({ source, from, to, before = 0 }: ChecksumOrder): Promise<number> {
  let crc = before;
  for (let at = from; at < to; at += READ_BYTES) {
    const bytes = await source.slice(at, Math.min(at + READ_BYTES, to)).arrayBuffer();
    crc = crcUpdate(crc, new Uint8Array(bytes));
  }
  return crc;
}

async function areReadable({ files }: ReadabilityOrder): Promise<boolean[]> {
  const answers: boolean[] = [];
  for (const file of files) {
    const firstByte = file.slice(0, 1).arrayBuffer();
    answers.push(
      await firstByte.then(
        () => true,
        () => false,
      ),
    );
  }
  return answers;
}

async function answerTo(order: FileCheckOrder): Promise<Omit<FileCheckAnswer, "id">> {
  if ("files" in order) return { readable: await areReadable(order) };
  if ("svg" in order) return { isEndless: isEndless(new Uint8Array(await order.svg.arrayBuffer())) };
  return { crc: await checksumOf(order) };
}

addEventListener("message", async ({ data }: MessageEvent<FileCheckOrder>) => {
  let answer: Omit<FileCheckAnswer, "id">;
  try {
    answer = await answerTo(data);
  } catch (error) {
    answer = { error };
  }
  postMessage({ ...answer, id: data.id } satisfies FileCheckAnswer);
});
