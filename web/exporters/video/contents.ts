import { FrameStep } from "../../engine/frame-step/api";
import { isFilm } from "../../model/layer";
import { Project } from "../../model/project/api";
import type { EncoderConfig } from "./api";
import { isFilmed } from "./filmed";

/**
 * Where two flat colours are equally bright, encoders set for camera pictures leave remains of what has moved there. Set
 * for drawings they don't, but make films of camera pictures several times as large.
 */
const FILMED = "";
const DRAWN = "detail";

/** In seconds. What is shorter stays with what is around it: each change costs a whole picture. */
const SHORTEST = 1;
/** Seconds from one look at the contents to the next. */
const STEP = 1 / 3;

const textOf = (bytes: AllowSharedBufferSource): string =>
  String(
    ArrayBuffer.isView(bytes)
      ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength)
      : new Uint8Array(bytes),
  );

/** A film tells only once how it is decoded: that must hold for both kinds of pictures. */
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
    for (const [timestamp, contentHint] of [FILMED, DRAWN, FILMED].entries()) {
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

/** Tells the encoder of one film what is in its pictures: mostly films, or mostly what was drawn. */
export class FilmContents {
  readonly #hasFilms = Project.allLayers().some(isFilm);
  #now = FILMED;
  /** The next picture that may want another hint. */
  #next = 0;
  #canChange?: boolean;

  constructor(
    private readonly config: EncoderConfig,
    private readonly fps: number,
    private readonly total: number,
    private readonly signal: AbortSignal | null,
  ) {}

  /** The content hint for picture `i`. To be asked for one after the other. */
  async at(i: number): Promise<string> {
    if (!this.#hasFilms) return DRAWN;
    if (i < this.#next || this.#canChange === false) return this.#now;
    const hint = this.#hintOf(i);
    this.#next = this.#changeAfter(i, hint);
    if (hint === this.#now || (i > 0 && !this.#lasts(i, hint))) return this.#now;
    this.#canChange ??= await canChange(this.config, this.signal);
    if (this.#canChange) this.#now = hint;
    return this.#now;
  }

  #hintOf(i: number): string {
    return isFilmed(Math.min(i, this.total - 1) / this.fps) ? FILMED : DRAWN;
  }

  /** Where the contents change before the next look, that comes sooner: cuts fall on a certain picture. */
  #changeAfter(i: number, hint: string): number {
    let next = i + Math.max(1, Math.round(STEP * this.fps));
    if (this.#hintOf(next) !== hint) while (next > i + 1 && this.#hintOf(next - 1) !== hint) next--;
    return next;
  }

  #lasts(i: number, hint: string): boolean {
    return [0.5, 1].every((part) => this.#hintOf(i + Math.round(part * SHORTEST * this.fps)) === hint);
  }
}
