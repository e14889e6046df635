import type { ExportSoundApi, SoundTrackWriter } from "../video/api";
import type { AacAnswer, AacOrder } from "./aac-worker";

export interface SoundEncoder {
  /**
   * Encodes the next samples, given as one array per channel. `first` is the index of the first of these samples in
   * the whole sound. Resolves when the encoder accepts more samples.
   */
  add(planes: readonly Float32Array[], first: number): Promise<void>;
  /** Resolves when all samples have been encoded and their packets were delivered. */
  flush(): Promise<void>;
  close(): void;
}

export interface EncoderPort {
  output: SoundTrackWriter["add"];
  fail(error: unknown): void;
}

/** Maximum number of pieces of sound that may wait in the browser's encoder. */
const MAX_QUEUED_PIECES = 64;
/** Maximum number of pieces of sound that may wait in the program's own encoder. */
const MAX_QUEUED_OWN_PIECES = 8;

function planar(planes: readonly Float32Array[]): Float32Array<ArrayBuffer> {
  const data = new Float32Array(planes.length * planes[0].length);
  for (const [i, plane] of planes.entries()) data.set(plane, i * plane.length);
  return data;
}

const describe = (planes: readonly Float32Array[], sampleRate: number) =>
  ({ format: "f32-planar", sampleRate, numberOfChannels: planes.length, data: planar(planes) }) as const;

function browserEncoder(config: AudioEncoderConfig, { output, fail }: EncoderPort): SoundEncoder {
  /** Ends the wait for a busy encoder. An encoder that has failed or was closed never tells that it has room again. */
  let stopWaiting = () => {};
  const encoder = new AudioEncoder({
    output(chunk, meta) {
      const data = new Uint8Array(chunk.byteLength);
      chunk.copyTo(data);
      output(data, chunk, meta);
    },
    error(error) {
      fail(error);
      stopWaiting();
    },
  });
  encoder.configure(config);
  return {
    async add(planes, first) {
      const timestamp = Math.round((first * 1e6) / config.sampleRate);
      const numberOfFrames = planes[0].length;
      const data = new AudioData({ ...describe(planes, config.sampleRate), numberOfFrames, timestamp });
      encoder.encode(data);
      data.close();
      while (encoder.state === "configured" && encoder.encodeQueueSize > MAX_QUEUED_PIECES) {
        await new Promise<void>((resolve) => {
          stopWaiting = resolve;
          encoder.addEventListener("dequeue", () => resolve(), { once: true });
        });
      }
    },
    flush: () => encoder.flush(),
    close() {
      if (encoder.state !== "closed") encoder.close();
      stopWaiting();
    },
  };
}

/** Sends orders to the worker of the program's own AAC encoder. The worker answers them in the order they were sent. */
class AacEncoderWorker {
  readonly #worker: Worker;
  readonly #waiting: { resolve(): void; reject(error: Error): void }[] = [];
  /** The answer to all orders after the worker has failed or was closed; null before that. */
  #finalAnswer: Promise<void> | null = null;

  constructor(worker: Worker, output: EncoderPort["output"]) {
    this.#worker = worker;
    worker.onerror = ({ message }) => this.#fail(message);
    worker.onmessage = ({ data }: MessageEvent<AacAnswer>) => {
      if ("packet" in data) output(...data.packet);
      else if ("failed" in data) this.#fail(data.failed);
      else this.#waiting.shift()?.resolve();
    };
  }

  #fail(reason: string): void {
    const error = new Error(reason);
    this.#finalAnswer ??= Promise.reject(error);
    this.#finalAnswer.catch(() => {});
    for (const { reject } of this.#waiting.splice(0)) reject(error);
  }

  ask(order: AacOrder, transferred: Transferable[] = []): Promise<void> {
    if (this.#finalAnswer) return this.#finalAnswer;
    const answered = new Promise<void>((resolve, reject) => this.#waiting.push({ resolve, reject }));
    // Callers may await the answer later or never, and an unhandled rejection would be reported as an error.
    answered.catch(() => {});
    this.#worker.postMessage(order, transferred);
    return answered;
  }

  close(): void {
    this.#finalAnswer ??= Promise.resolve();
    this.#worker.terminate();
    for (const { resolve } of this.#waiting.splice(0)) resolve();
  }
}

/**
 * Starts the program's own AAC encoder. The time of its first packet is negative, because this packet belongs to the
 * encoder's lead-in.
 *
 * The encoder runs in a worker because its package never revokes the object URLs it creates. The browser revokes them
 * when the worker ends.
 */
async function ownEncoder(
  config: AudioEncoderConfig,
  { output }: Pick<EncoderPort, "output">,
): Promise<SoundEncoder> {
  const { default: AacWorker } = await import("./aac-worker?worker&inline");
  const encoderWorker = new AacEncoderWorker(new AacWorker(), output);
  const underWay = [encoderWorker.ask({ config })];
  return {
    async add(planes, first) {
      const data = planar(planes);
      underWay.push(encoderWorker.ask({ data, first }, [data.buffer]));
      if (underWay.length > MAX_QUEUED_OWN_PIECES) await underWay.shift();
    },
    flush: () => encoderWorker.ask({ end: true }),
    close: () => encoderWorker.close(),
  };
}

/** Sample rates at which the program's own encoder has already worked in this browser. */
const provenSampleRates = new Set<number>();

export const encoderChoice = {
  async ownAac(config) {
    if (!config.codec.startsWith("mp4a")) return { supported: false };
    if (provenSampleRates.has(config.sampleRate)) return { supported: true };
    let bytes = 0;
    const count = (data: Uint8Array) => {
      bytes += data.length;
    };
    const encoder = await ownEncoder(config, { output: count });
    try {
      // Encoding some samples is the only way to find out whether the encoder works in this browser.
      await encoder.add([new Float32Array(1024), new Float32Array(1024)], 0);
      await encoder.flush();
    } finally {
      encoder.close();
    }
    if (bytes) provenSampleRates.add(config.sampleRate);
    return { supported: bytes > 0 };
  },
} satisfies Partial<ExportSoundApi>;

export async function encoderFor(config: AudioEncoderConfig, port: EncoderPort): Promise<SoundEncoder> {
  const { supported } = await AudioEncoder.isConfigSupported(config);
  return supported ? browserEncoder(config, port) : ownEncoder(config, port);
}
