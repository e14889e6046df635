import type { Layer, MediaItem } from "../../core/records";
import { type DecodedSound, VideoDecodeSource } from "../../engine/decode/api";
import { FrameStep } from "../../engine/frame-step/api";
import { Media } from "../../engine/media/api";
import { MediaSound } from "../../engine/sound/api";
import type { LimitError } from "../../engine/time-limit";
import { isFilm } from "../../model/layer";
import { UI } from "../../ui/api";
import type { MixResult, SoundStepApi } from "./api";

export const decoding = {
  decode(context, url, limit, signal) {
    return FrameStep.guard(MediaSound.decodeFile(context, url), limit, "giải mã tiếng", signal);
  },
} satisfies Partial<SoundStepApi>;

/** Formats milliseconds as a short number of seconds. */
export const seconds = (ms: number): string =>
  ms < 10_000 ? String(Math.round(ms / 100) / 10).replace(".", ",") : String(Math.round(ms / 1000));

export function labelOf(layer: Layer): string {
  const file = Media.get(layer.data.mediaId)?.name;
  return `"${layer.name}"${file && file !== layer.name ? ` (tệp ${file})` : ""}`;
}

const failed = (error: unknown, how: "timeout" | "aborted"): boolean =>
  (error as LimitError | null)?.[how] === true;

type Notes = Pick<MixResult, "fails" | "viaWebCodecs" | "skipped">;

/** Decodes the sound of media. Each media item is decoded only once, and each problem is reported only once. */
export class SoundFiles {
  readonly notes: Notes = { fails: [], viaWebCodecs: [], skipped: [] };
  readonly #known = new Map<string, AudioBuffer | null>();

  constructor(
    private readonly context: BaseAudioContext,
    private readonly signal: AbortSignal | null,
  ) {}

  /**
   * Returns the decoded sound, or null if it can't be read. Rejects only if the export is cancelled. If decoding
   * takes too long, calls `showProgress` with a text for the user, and tries another decoder.
   */
  async of(layer: Layer, showProgress: (text: string) => void): Promise<AudioBuffer | null> {
    const item = Media.get(layer.data.mediaId);
    if (!item?.url) return null;
    const known = this.#known.get(item.id);
    if (known !== undefined) return known;
    const buffer = await this.#read(layer, item, item.url, showProgress);
    this.#known.set(item.id, buffer);
    return buffer;
  }

  /** Frees the decoded sound of a layer's media. Call this when no further clip needs the sound. */
  forget(layer: Layer): void {
    this.#known.delete(String(layer.data.mediaId));
  }

  async #read(
    layer: Layer,
    item: MediaItem,
    url: string,
    showProgress: (text: string) => void,
  ): Promise<AudioBuffer | null> {
    const limit = FrameStep.TIMEOUT.decode;
    let late = false;
    const note = (error: unknown) => {
      if (failed(error, "aborted")) throw error;
      late ||= failed(error, "timeout");
    };
    const first = FrameStep.decode(this.context, url, limit, this.signal);
    const buffer = await first.catch(note);
    if (buffer) return buffer;
    if (late) showProgress(`lớp ${labelOf(layer)} giải mã quá ${seconds(limit)} giây — thử cách đọc khác...`);
    const second = VideoDecodeSource.decodeAudio(url, this.context);
    const result = await FrameStep.guard(second, limit, "đọc rãnh tiếng", this.signal).catch(
      (error): DecodedSound => {
        note(error);
        return { hasTrack: true };
      },
    );
    if (result?.buffer) {
      this.notes.viaWebCodecs.push(item.name);
      return result.buffer;
    }
    if (result?.noTrack && isFilm(layer)) item.audioTrack = false;
    if (late) this.#skip(layer);
    else if (!isFilm(layer) || result?.hasTrack) this.notes.fails.push(item.name);
    return null;
  }

  #skip(layer: Layer): void {
    const label = labelOf(layer);
    this.notes.skipped.push(label);
    const time = `${seconds(FrameStep.TIMEOUT.decode)} giây (tệp lỗi hoặc trình duyệt không đọc được)`;
    const result = "video vẫn xuất, thiếu phần tiếng này.";
    UI.toast(`Bỏ qua tiếng của lớp ${label}: đọc tiếng quá ${time} — ${result}`, "warn");
  }
}
