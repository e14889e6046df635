import { FrameStep } from "../../engine/frame-step/api";
import type { EncoderConfig } from "./api";

/** Number of pictures in the encoder's queue at which the export pauses, and the number at which it continues. */
const MAX_QUEUED = 6;
const RESUME_AT_QUEUED = 3;
/**
 * Maximum number of pictures that the encoder may have accepted but not yet encoded. Encoders need some pictures to
 * look ahead.
 */
const MAX_HELD = 100;
const MAX_WAIT_MS = 1000;
/**
 * Maximum number of canvases on which frames are drawn for the encoder. A canvas is used again after its frame was
 * encoded.
 */
const MAX_CANVASES = 2 * MAX_QUEUED + 4;

/** The browser's encoder has failed or no longer answers. Another encoder may be able to encode the same film. */
export class EncoderFailure extends Error {}

const failureOf = (error: unknown): EncoderFailure =>
  error instanceof EncoderFailure ? error : new EncoderFailure((error as Error).message, { cause: error });

interface FrameCanvas {
  ctx: CanvasRenderingContext2D;
  /** Number of the picture that was last drawn on this canvas. */
  picture: number;
}

function newFrameCanvas(width: number, height: number): FrameCanvas {
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width, height });
  return { ctx: canvas.getContext("2d", { alpha: false })!, picture: 0 };
}

/** Encodes the pictures of a film. */
export class PictureEncoder {
  readonly #encoder: VideoEncoder;
  readonly #keyInterval: number;
  #last: VideoFrame | null = null;
  /** Canvases on which the pictures of the film are drawn, the most recently used one last. */
  readonly #canvases: FrameCanvas[] = [];
  #wake: (() => void) | null = null;
  #contentHint: string;
  #isChanged = false;
  #receivedPictures = 0;
  /** Number of pictures that have been encoded so far. */
  #encodedPictures = 0;
  /** Number of responses from the encoder, and milliseconds of waiting since the last one. */
  #responses = 0;
  #silentMs = 0;

  constructor(
    private readonly config: EncoderConfig,
    private readonly fps: number,
    output: EncodedVideoChunkOutputCallback,
    fail: (error: EncoderFailure) => void,
  ) {
    this.#keyInterval = Math.max(1, Math.round(2 * fps));
    this.#encoder = new VideoEncoder({
      output: (chunk, meta) => {
        this.#encodedPictures++;
        this.#responses++;
        output(chunk, meta);
      },
      error: (error) => {
        fail(failureOf(error));
        this.#wake?.();
      },
    });
    this.#encoder.addEventListener("dequeue", () => {
      this.#responses++;
      if (this.#encoder.encodeQueueSize <= RESUME_AT_QUEUED) this.#wake?.();
    });
    this.#encoder.configure(config.video);
    this.#contentHint = config.video.contentHint ?? "";
  }

  /**
   * Sets the content hint for the pictures that are encoded from now on. The hint tells the encoder whether they are
   * camera pictures or drawings.
   */
  expect(contentHint: string): void {
    if (contentHint === this.#contentHint || this.#encoder.state === "closed") return;
    this.#contentHint = contentHint;
    this.#isChanged = true;
    this.#encoder.configure({ ...this.config.video, contentHint });
  }

  /**
   * Returns the canvas for the next picture.
   *
   * If the encoder still holds the picture of a canvas, drawing on that canvas would copy it into new memory, which
   * takes longer than everything else. So further canvases are created as long as the encoder holds pictures.
   */
  nextCanvas(): CanvasRenderingContext2D {
    const { W, H } = this.config;
    const oldest = this.#canvases[0];
    // `encode` may have to repeat the last picture, so its canvas must not be reused yet.
    const finishedPictures = Math.min(this.#encodedPictures, this.#receivedPictures - 1);
    const isReusable =
      oldest && (oldest.picture < finishedPictures || this.#canvases.length === MAX_CANVASES);
    const frameCanvas = isReusable ? this.#canvases.shift()! : newFrameCanvas(W, H);
    frameCanvas.picture = this.#receivedPictures;
    this.#canvases.push(frameCanvas);
    return frameCanvas.ctx;
  }

  /** Encodes the drawn picture as frame `i`. With `repeat`, encodes the previous picture again. */
  encode(i: number, repeat = false): void {
    // The encoder is closed only after a failure, which has already been reported.
    if (this.#encoder.state === "closed") return;
    const times = {
      timestamp: Math.round((i * 1e6) / this.fps),
      duration: Math.round(1e6 / this.fps),
    };
    const drawn = this.#canvases.at(-1)?.ctx ?? this.nextCanvas();
    const frame = new VideoFrame((repeat && this.#last) || drawn.canvas, times);
    this.#last?.close();
    this.#last = frame;
    this.#receivedPictures++;
    this.#encoder.encode(frame, { keyFrame: this.#isChanged || i % this.#keyInterval === 0 });
    this.#isChanged = false;
  }

  /** Waits if the encoder is busy. Resolves with true if it was necessary to wait. */
  async waitForRoom(): Promise<boolean> {
    if (
      this.#encoder.encodeQueueSize <= MAX_QUEUED &&
      this.#receivedPictures - this.#encodedPictures < MAX_HELD
    )
      return false;
    await this.#wait(new Promise<void>((resolve) => (this.#wake = resolve)));
    this.#wake = null;
    return true;
  }

  /** Resolves when all pictures have been encoded. */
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

  /**
   * Waits until `end` resolves, but at most `MAX_WAIT_MS`. Throws an error if the encoder hasn't responded for too
   * long.
   */
  async #wait(end: Promise<unknown>): Promise<void> {
    const responsesBefore = this.#responses;
    const limit = FrameStep.TIMEOUT.encode;
    const waitMs = Math.min(MAX_WAIT_MS, limit);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const late = new Promise<boolean>((resolve) => {
      timer = setTimeout(resolve, waitMs, true);
    });
    const isLate = await Promise.race([end.then(() => false), late]);
    clearTimeout(timer);
    // Add up the times that were spent here instead of comparing clock times. Otherwise the encoder would seem to have
    // been silent while the computer slept.
    this.#silentMs = isLate && this.#responses === responsesBefore ? this.#silentMs + waitMs : 0;
    if (this.#silentMs >= limit) throw new EncoderFailure("Bộ mã hóa video không trả lời");
  }
}
