import { crcUpdate } from "./zip/crc";

/** The part of a file whose checksum is computed. */
export interface ChecksumOrder {
  source: Blob;
  from: number;
  to: number;
}

export interface ReadabilityOrder {
  files: Blob[];
}

export type FileCheckOrder = { id: number } & (ChecksumOrder | ReadabilityOrder);

export interface FileCheckAnswer {
  id: number;
  crc?: number;
  /** Whether each file of a `ReadabilityOrder` can be read. */
  readable?: boolean[];
  error?: unknown;
}

const READ_BYTES = 4 * 1024 * 1024;

async function checksumOf({ source, from, to }: ChecksumOrder): Promise<number> {
  let crc = 0;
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

addEventListener("message", async ({ data }: MessageEvent<FileCheckOrder>) => {
  let answer: Omit<FileCheckAnswer, "id">;
  try {
    answer = "files" in data ? { readable: await areReadable(data) } : { crc: await checksumOf(data) };
  } catch (error) {
    answer = { error };
  }
  postMessage({ ...answer, id: data.id } satisfies FileCheckAnswer);
});
