import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { someOf } from "../../core/text";
import { util } from "../../core/util";
import { Media } from "../media/api";
import { layersLackingPictures } from "../renderer/missing";
import { FrameStep } from "./api";
import { lateNote } from "./limits";

/** How often a frame waits for the pictures of its layers. Each time, pictures that failed to load are loaded again. */
const MAX_WAITS = 2;

interface Loss {
  name: string;
  frames: number;
  /** Time in seconds of the first frame in which the layer's picture is missing. */
  since: number;
}

/** Returns the layer's name for messages, followed by the name of its file if that differs. */
function nameOf({ name, id, data }: Layer): string {
  const file = Media.get(data.mediaId)?.name;
  return file && file !== name ? `"${name || id}" (${file})` : `"${name || id}"`;
}

/**
 * Draws the frames of an export. If a frame lacks pictures, waits for them and draws the frame again. Pictures that
 * can't be loaded are remembered, so that the user is told which ones.
 */
export class CompletePictures {
  /** Layers for whose pictures it is useless to wait. */
  readonly #hopeless = new Set<Layer>();
  readonly #lost = new Map<string, Loss>();
  readonly #lateVideos = new Set<string>();
  /** How often a video wasn't ready, so that the frame shows its nearest picture. */
  late = 0;

  constructor(
    private readonly signal: AbortSignal | null = null,
    private readonly onWait: () => void = () => {},
  ) {}

  /** Notes that a frame may show a wrong picture of this video. */
  readonly noteLate = (layer: Layer): void => void this.#lateVideos.add(nameOf(layer));

  /**
   * Draws the frame of the time `t` by calling `draw`. Calls it again while pictures are still being loaded, but
   * doesn't wait for pictures that can't be loaded.
   */
  async draw(draw: () => void, t = App.state.time): Promise<void> {
    for (let waits = 0; ; waits++) {
      const layersWithoutPicture = layersLackingPictures(draw);
      const awaited = layersWithoutPicture.filter((layer) => !this.#hopeless.has(layer));
      if (!awaited.length || waits === MAX_WAITS) {
        for (const layer of layersWithoutPicture) this.#noteLost(layer, t);
        return;
      }
      this.onWait();
      await FrameStep.whenReady(awaited, this.signal);
      if (this.signal?.aborted) return;
    }
  }

  #noteLost(layer: Layer, t: number): void {
    this.#hopeless.add(layer);
    const name = nameOf(layer);
    const loss = this.#lost.get(name) ?? { name, frames: 0, since: t };
    loss.frames++;
    this.#lost.set(name, loss);
  }

  /** Messages that tell which pictures are missing or may be wrong. */
  get losses(): string[] {
    const videos = [...this.#lateVideos];
    const late = this.late
      ? [`${lateNote(this.late)} ${videos.length ? `Video: ${someOf(videos)}.` : ""}`]
      : [];
    const lost = [...this.#lost.values()].filter(({ name }) => !this.#lateVideos.has(name));
    return [
      ...late.map((text) => text.trim()),
      ...lost.map(
        ({ name, frames, since }) =>
          `Thiếu hình của lớp ${name} ở ${frames} khung hình, từ ${util.fmtShort(since)}.`,
      ),
    ];
  }
}
