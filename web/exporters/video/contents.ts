import { FrameStep } from "../../engine/frame-step/api";
import { isFilm } from "../../model/layer";
import { Project } from "../../model/project/api";
import type { EncoderConfig } from "./api";
import { isFilmed } from "./filmed";

/**
 * Values of the video encoder's setting `contentHint`, which tells the encoder what the pictures show. With the value
 * for camera pictures, moving drawings leave visible traces on flat colours of equal brightness. With the value for
 * drawings they don't, but films with camera pictures become several times larger.
 */
const CAMERA_HINT = "";
const DRAWING_HINT = "detail";

/**
 * Minimum duration in seconds for which the encoder is switched between its settings for camera pictures and for
 * drawings. Each switch costs a complete key frame, so shorter parts of the film are encoded with the settings of the
 * part before.
 */
const MIN_PART_SECONDS = 1;
/** Seconds of the film between two checks whether it shows mostly camera pictures or mostly drawings. */
const CHECK_INTERVAL_SECONDS = 1 / 3;

const textOf = (bytes: AllowSharedBufferSource): string =>
  String(
    ArrayBuffer.isView(bytes)
      ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength)
      : new Uint8Array(bytes),
  );

/**
 * Whether the encoder's setting `contentHint` can change in the middle of a film. An MP4 film has only one decoder
 * configuration, so the encoder must produce the same configuration with both values.
 */
async function canSwitchHint({ video, W, H }: EncoderConfig, signal: AbortSignal | null): Promise<boolean> {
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

/**
 * Chooses the video encoder's setting `contentHint` for each frame of a film: for camera pictures or for drawings.
 */
export class FilmContents {
  readonly #hasFilms = Project.allLayers().some(isFilm);
  #currentHint = CAMERA_HINT;
  /** Index of the next frame at which the program checks again whether the film shows camera pictures or drawings. */
  #nextCheck = 0;
  /**
   * Whether the encoder can switch between its settings for camera pictures and for drawings in the middle of a film.
   * Undefined until this was tested.
   */
  #canChange?: boolean;

  constructor(
    private readonly config: EncoderConfig,
    private readonly fps: number,
    private readonly total: number,
    private readonly signal: AbortSignal | null,
  ) {}

  /**
   * Returns the encoder's setting `contentHint` for frame `i`: for camera pictures or for drawings. Call this for all
   * frames in their order.
   */
  async at(i: number): Promise<string> {
    if (!this.#hasFilms) return DRAWING_HINT;
    if (i < this.#nextCheck || this.#canChange === false) return this.#currentHint;
    const hint = this.#hintOf(i);
    this.#nextCheck = this.#changeAfter(i, hint);
    if (hint === this.#currentHint || (i > 0 && !this.#isWorthwhile(i, hint))) return this.#currentHint;
    this.#canChange ??= await canSwitchHint(this.config, this.signal);
    if (this.#canChange) this.#currentHint = hint;
    return this.#currentHint;
  }

  #hintOf(i: number): string {
    return isFilmed(Math.min(i, this.total - 1) / this.fps) ? CAMERA_HINT : DRAWING_HINT;
  }

  /**
   * Returns the next frame at which the program must check whether the film shows camera pictures or drawings. Usually,
   * this is after `CHECK_INTERVAL_SECONDS`. If the film changes from one to the other before, it is the first frame
   * after the change. `hint`: the encoder's setting that fits frame `i`.
   */
  #changeAfter(i: number, hint: string): number {
    let next = i + Math.max(1, Math.round(CHECK_INTERVAL_SECONDS * this.fps));
    if (this.#hintOf(next) !== hint) while (next > i + 1 && this.#hintOf(next - 1) !== hint) next--;
    return next;
  }

  /** Whether the encoder setting `hint` fits for at least `MIN_PART_SECONDS` from frame `i` on. */
  #isWorthwhile(i: number, hint: string): boolean {
    return [0.5, 1].every(
      (fraction) => this.#hintOf(i + Math.round(fraction * MIN_PART_SECONDS * this.fps)) === hint,
    );
  }
}
