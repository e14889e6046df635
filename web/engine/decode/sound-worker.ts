import { inputOf } from "./byte-source";
import { endOf, type SoundPart, soundParts } from "./sound-parts";
import { playedSoundTrack } from "./sound-track";

/**
 * Messages to the worker, which decodes the sound of one file. A reading decodes the sound step by step, from a certain
 * time on. Several readings can run side by side, each with its own number.
 *
 * `open`: opens a file of `size` bytes. `next`: decodes the next seconds of the reading with this number, which begins
 * at the time `from` if it is new. `end`: ends the reading with this number. `bytes`: answers a `BytesRequest`.
 */
export type SoundOrder =
  | { id: number; open: true; size: number }
  | { id: number; next: number; from: number }
  | { end: number }
  | { bytes: Uint8Array<ArrayBuffer> | null; request: number };

/** Whether the file has a sound, and whether it can be decoded part by part. */
export type SoundState = "none" | "undecodable" | "decodable";

export type SoundAnswer = { id: number } & (
  | { state: SoundState }
  | { parts: SoundPart[]; hasEnded: boolean }
  | { error: unknown }
);

/**
 * Asks the page for some bytes of the file. The worker can't read the file itself, because only the page knows when a
 * save replaces it.
 */
export interface BytesRequest {
  request: number;
  start: number;
  end: number;
}

/**
 * The decoded sound is sent to the page in messages of about this many seconds, because each message takes time there.
 */
const MESSAGE_SECONDS = 1;

let track: Awaited<ReturnType<typeof playedSoundTrack>>;
const readings = new Map<number, AsyncGenerator<SoundPart, void>>();
const requests: { resolve(bytes: Uint8Array): void; reject(error: Error): void }[] = [];

function readBytes(start: number, end: number): Promise<Uint8Array> {
  return new Promise((resolve, reject) => {
    const request = requests.push({ resolve, reject }) - 1;
    postMessage({ request, start, end } satisfies BytesRequest);
  });
}

async function open(size: number): Promise<SoundState> {
  track = await playedSoundTrack(await inputOf(size, readBytes));
  if (!track) return "none";
  return (await track.canDecode()) ? "decodable" : "undecodable";
}

/** Joins decoded pieces of the sound that follow each other without a gap. */
function joined(parts: readonly SoundPart[]): SoundPart {
  const [first] = parts;
  if (parts.length === 1) return first;
  const length = parts.reduce((sum, { channels }) => sum + channels[0].length, 0);
  const channels = first.channels.map((_, channel) => {
    const samples = new Float32Array(length);
    let at = 0;
    for (const part of parts) {
      samples.set(part.channels[channel], at);
      at += part.channels[channel].length;
    }
    return samples;
  });
  return { ...first, channels };
}

async function next(reading: number, from: number): Promise<{ parts: SoundPart[]; hasEnded: boolean }> {
  const sound = readings.get(reading) ?? soundParts(track!, from);
  readings.set(reading, sound);
  const runs: SoundPart[][] = [];
  let end = Number.NaN;
  let seconds = 0;
  let hasEnded = false;
  while (seconds < MESSAGE_SECONDS) {
    const { value: part, done } = await sound.next();
    if (done) {
      hasEnded = true;
      break;
    }
    const { t, rate, channels } = part;
    const last = runs.at(-1);
    const isNext = Math.abs(t - end) * rate < 0.5 && last?.[0].channels.length === channels.length;
    if (last && isNext) last.push(part);
    else runs.push([part]);
    end = endOf(part);
    seconds += end - t;
  }
  return { parts: runs.map(joined), hasEnded };
}

async function answerTo(
  order: Extract<SoundOrder, { id: number }>,
): Promise<{ state: SoundState } | { parts: SoundPart[]; hasEnded: boolean }> {
  return "open" in order ? { state: await open(order.size) } : next(order.next, order.from);
}

addEventListener("message", async ({ data }: MessageEvent<SoundOrder>) => {
  if ("bytes" in data) {
    const { resolve, reject } = requests[data.request];
    delete requests[data.request];
    if (data.bytes) resolve(data.bytes);
    else reject(new Error("Không đọc được tệp"));
    return;
  }
  if ("end" in data) {
    void readings.get(data.end)?.return();
    readings.delete(data.end);
    return;
  }
  const { id } = data;
  const answer = await answerTo(data).catch((error: unknown) => ({ error }));
  const samples = "parts" in answer ? answer.parts.flatMap(({ channels }) => channels) : [];
  const transfer = samples.map(({ buffer }) => buffer);
  postMessage({ id, ...answer } satisfies SoundAnswer, { transfer });
});
