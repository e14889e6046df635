import type { EncoderConfig } from "./api";

/** The encoder may run this far behind before the run waits for it, and goes on at the second number. */
const FULL = 6;
const READY = 3;
const LONGEST_WAIT = 1000;
/** Every picture that the encoder may still hold, and the one being made. */
const PLATES = FULL + 2;

function newPlate(width: number, height: number): CanvasRenderingContext2D {
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width, height });
  return canvas.getContext("2d", { alpha: false })!;
}

/** Encodes canvases as the pictures of a film. */
export class PictureEncoder {
  readonly #encoder: VideoEncoder;
  readonly #keyInterval: number;
  #last: VideoFrame | null = null;
  readonly #plates: CanvasRenderingContext2D[] = [];
  #wake: (() => void) | null = null;

  constructor(
    private readonly config: EncoderConfig,
    private readonly fps: number,
    output: EncodedVideoChunkOutputCallback,
    error: (error: unknown) => void,
  ) {
    this.#keyInterval = Math.max(1, Math.round(2 * fps));
    this.#encoder = new VideoEncoder({ output, error });
    this.#encoder.addEventListener("dequeue", () => {
      if (this.#encoder.encodeQueueSize <= READY) this.#wake?.();
    });
    this.#encoder.configure(config.video);
  }

  /** Encodes the canvas as picture `i`, or the previous picture once more. */
  encode(i: number, canvas: HTMLCanvasElement, repeat = false): void {
    const times = {
      timestamp: Math.round((i * 1e6) / this.fps),
      duration: Math.round(1e6 / this.fps),
    };
    const frame = new VideoFrame((repeat && this.#last) || this.#copy(canvas, i), times);
    this.#last?.close();
    this.#last = frame;
    this.#encoder.encode(frame, { keyFrame: i % this.#keyInterval === 0 });
  }

  /** True after a wait for the encoder. */
  async room(): Promise<boolean> {
    if (this.#encoder.encodeQueueSize <= FULL) return false;
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, LONGEST_WAIT);
      this.#wake = () => {
        clearTimeout(timer);
        resolve();
      };
    });
    this.#wake = null;
    return true;
  }

  flush(): Promise<void> {
    return this.#encoder.flush();
  }

  close(): void {
    this.#last?.close();
    this.#last = null;
    if (this.#encoder.state !== "closed") this.#encoder.close();
  }

  /**
   * A canvas whose picture is still held elsewhere moves into new memory when it is drawn on, which costs more
   * than all the rest. So the pictures go round through canvases that are free again. Odd sizes are stretched by
   * a pixel, as encoders take only even ones.
   */
  #copy(canvas: HTMLCanvasElement, i: number): HTMLCanvasElement {
    const { W, H } = this.config;
    const plate = (this.#plates[i % PLATES] ??= newPlate(W, H));
    plate.drawImage(canvas, 0, 0, W, H);
    return plate.canvas;
  }
}
