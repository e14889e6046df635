import { FrameStep } from "../../engine/frame-step/api";
import type { EncoderConfig } from "./api";

/** The encoder may run this far behind before the run waits for it, and goes on at the second number. */
const FULL = 6;
const READY = 3;
/** Encoders look ahead, but not so far. */
const MOST_HELD = 100;
const LONGEST_WAIT = 1000;
/** Encoders hold more pictures than those that wait before them. */
const MOST_PLATES = 2 * FULL + 4;

/** The browser's encoder has failed or stopped to answer. Another one may manage the same film. */
export class EncoderFailure extends Error {}

const failureOf = (error: unknown): EncoderFailure =>
  error instanceof EncoderFailure ? error : new EncoderFailure((error as Error).message, { cause: error });

interface Plate {
  ctx: CanvasRenderingContext2D;
  /** The last one drawn here. */
  picture: number;
}

function newPlate(width: number, height: number): Plate {
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width, height });
  return { ctx: canvas.getContext("2d", { alpha: false })!, picture: 0 };
}

/** Encodes canvases as the pictures of a film. */
export class PictureEncoder {
  readonly #encoder: VideoEncoder;
  readonly #keyInterval: number;
  #last: VideoFrame | null = null;
  /** The one drawn on last is the last one. */
  readonly #plates: Plate[] = [];
  #wake: (() => void) | null = null;
  #contentHint: string;
  #isChanged = false;
  #given = 0;
  /** Pictures that came back. */
  #encoded = 0;
  /** Signs of life, and milliseconds of waiting since the last one. */
  #signs = 0;
  #silence = 0;

  constructor(
    private readonly config: EncoderConfig,
    private readonly fps: number,
    output: EncodedVideoChunkOutputCallback,
    fail: (error: EncoderFailure) => void,
  ) {
    this.#keyInterval = Math.max(1, Math.round(2 * fps));
    this.#encoder = new VideoEncoder({
      output: (chunk, meta) => {
        this.#encoded++;
        this.#signs++;
        output(chunk, meta);
      },
      error: (error) => {
        fail(failureOf(error));
        this.#wake?.();
      },
    });
    this.#encoder.addEventListener("dequeue", () => {
      this.#signs++;
      if (this.#encoder.encodeQueueSize <= READY) this.#wake?.();
    });
    this.#encoder.configure(config.video);
    this.#contentHint = config.video.contentHint ?? "";
  }

  /** Sets the encoder for what comes next. */
  expect(contentHint: string): void {
    if (contentHint === this.#contentHint || this.#encoder.state === "closed") return;
    this.#contentHint = contentHint;
    this.#isChanged = true;
    this.#encoder.configure({ ...this.config.video, contentHint });
  }

  /**
   * Where the next picture is drawn. A canvas whose picture is still held elsewhere moves into new memory when it is
   * drawn on, which costs more than all the rest. So there are as many as the encoder turns out to hold.
   */
  plate(): CanvasRenderingContext2D {
    const { W, H } = this.config;
    const oldest = this.#plates[0];
    // The last picture is kept in case it has to be repeated.
    const free = Math.min(this.#encoded, this.#given - 1);
    const isFree = oldest && (oldest.picture < free || this.#plates.length === MOST_PLATES);
    const plate = isFree ? this.#plates.shift()! : newPlate(W, H);
    plate.picture = this.#given;
    this.#plates.push(plate);
    return plate.ctx;
  }

  /** Encodes what has been drawn for picture `i`, or the previous picture once more. */
  encode(i: number, repeat = false): void {
    // Its failure has been told.
    if (this.#encoder.state === "closed") return;
    const times = {
      timestamp: Math.round((i * 1e6) / this.fps),
      duration: Math.round(1e6 / this.fps),
    };
    const drawn = this.#plates.at(-1)?.ctx ?? this.plate();
    const frame = new VideoFrame((repeat && this.#last) || drawn.canvas, times);
    this.#last?.close();
    this.#last = frame;
    this.#given++;
    this.#encoder.encode(frame, { keyFrame: this.#isChanged || i % this.#keyInterval === 0 });
    this.#isChanged = false;
  }

  /** True after a wait for the encoder. */
  async room(): Promise<boolean> {
    if (this.#encoder.encodeQueueSize <= FULL && this.#given - this.#encoded < MOST_HELD) return false;
    await this.#wait(new Promise<void>((resolve) => (this.#wake = resolve)));
    this.#wake = null;
    return true;
  }

  /** Completes when every picture has been encoded. */
  async flush(): Promise<void> {
    let outcome: EncoderFailure | "done" | undefined;
    const flushed = this.#encoder.flush().then(
      () => {
        outcome = "done";
      },
      (error) => {
        outcome = failureOf(error);
      },
    );
    while (!outcome) await this.#wait(flushed);
    if (outcome !== "done") throw outcome;
  }

  close(): void {
    this.#last?.close();
    this.#last = null;
    if (this.#encoder.state !== "closed") this.#encoder.close();
  }

  /** Waits a moment at most, and gives an encoder up that has been silent for too long. */
  async #wait(end: Promise<unknown>): Promise<void> {
    const before = this.#signs;
    const limit = FrameStep.TIMEOUT.encode;
    const moment = Math.min(LONGEST_WAIT, limit);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const late = new Promise<boolean>((resolve) => {
      timer = setTimeout(resolve, moment, true);
    });
    const isLate = await Promise.race([end.then(() => false), late]);
    clearTimeout(timer);
    // Counted in waits and not by the clock: a computer that slept is no silent encoder.
    this.#silence = isLate && this.#signs === before ? this.#silence + moment : 0;
    if (this.#silence >= limit) throw new EncoderFailure("Bộ mã hóa video không trả lời");
  }
}
