import { FrameStep } from "../../engine/frame-step/api";
import { isFilm } from "../../model/layer";
import { Project } from "../../model/project/api";
import type { EncoderConfig } from "./api";
import { isFilmed } from "./filmed";

/**
 * Content hints for the encoder. With the hint for camera pictures, moving drawings leave visible traces on flat
 * colours of equal brightness. With the hint for drawings they don't, but films with camera pictures become several
 * times larger.
 */
const CAMERA_HINT = "";
const DRAWING_HINT = "detail";

/**
 * Minimum duration in seconds of a part with its own hint. Each change costs a complete key frame, so shorter parts
 * keep the surrounding hint.
 */
const MIN_PART_SECONDS = 1;
/** Seconds between two checks of the content. */
const CHECK_INTERVAL_SECONDS = 1 / 3;

const textOf = (bytes: AllowSharedBufferSource): string =>
  String(
    ArrayBuffer.isView(bytes)
      ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength)
      : new Uint8Array(bytes),
  );

/**
 * Whether the hint can change during the film. A film has only one decoder configuration, so both hints must lead to
 * the same configuration.
 */
async function canChange({ video, W, H }: EncoderConfig, signal: AbortSignal | null): Promise<boolean> {
  const decoders = new Set<string>();
  const encoder = new VideoEncoder({
    output: (_, meta) => {
      const description = meta?.decoderConfig?.description;
      if (description) decoders.add(textOf(description));
    },
    error: () => {},
  });
  const canvas = new OffscreenCanvas(W, H);
  canvas.getContext("2d", { alpha: false });
  try {
    for (const [timestamp, contentHint] of [CAMERA_HINT, DRAWING_HINT, CAMERA_HINT].entries()) {
      encoder.configure({ ...video, contentHint });
      const picture = new VideoFrame(canvas, { timestamp });
      encoder.encode(picture, { keyFrame: true });
      picture.close();
    }
    await FrameStep.guard(encoder.flush(), FrameStep.TIMEOUT.encode, "", signal);
    return decoders.size === 1;
  } catch {
    return false;
  } finally {
    if (encoder.state !== "closed") encoder.close();
  }
}

/** Determines the content hint for each frame of a film: mostly camera pictures, or mostly drawings. */
export class FilmContents {
  readonly #hasFilms = Project.allLayers().some(isFilm);
  #now = CAMERA_HINT;
  /** Index of the next frame at which the content is checked. */
  #next = 0;
  #canChange?: boolean;

  constructor(
    private readonly config: EncoderConfig,
    private readonly fps: number,
    private readonly total: number,
    private readonly signal: AbortSignal | null,
  ) {}

  /** Returns the content hint for frame `i`. Must be called for the frames in order. */
  async at(i: number): Promise<string> {
    if (!this.#hasFilms) return DRAWING_HINT;
    if (i < this.#next || this.#canChange === false) return this.#now;
    const hint = this.#hintOf(i);
    this.#next = this.#changeAfter(i, hint);
    if (hint === this.#now || (i > 0 && !this.#lasts(i, hint))) return this.#now;
    this.#canChange ??= await canChange(this.config, this.signal);
    if (this.#canChange) this.#now = hint;
    return this.#now;
  }

  #hintOf(i: number): string {
    return isFilmed(Math.min(i, this.total - 1) / this.fps) ? CAMERA_HINT : DRAWING_HINT;
  }

  /**
   * Returns the next frame to check. If the content changes before the regular check, finds the exact frame, since
   * cuts happen at a single frame.
   */
  #changeAfter(i: number, hint: string): number {
    let next = i + Math.max(1, Math.round(CHECK_INTERVAL_SECONDS * this.fps));
    if (this.#hintOf(next) !== hint) while (next > i + 1 && this.#hintOf(next - 1) !== hint) next--;
    return next;
  }

  #lasts(i: number, hint: string): boolean {
    return [0.5, 1].every(
      (part) => this.#hintOf(i + Math.round(part * MIN_PART_SECONDS * this.fps)) === hint,
    );
  }
}
