import type { ExportContext } from "../../core/defs";
import { util } from "../../core/util";
import { FrameStep } from "../../engine/frame-step/api";

/** Share of the progress bar for the preparations before the first picture is drawn. */
const PREPARATION_SHARE = 0.02;
/** Share of the progress bar for drawing and encoding the pictures. */
const PICTURES_SHARE = 0.97;
/** Minimum remaining time in seconds that is shown to the user. Shorter times would change too quickly. */
const MIN_SHOWN_SECONDS = 2;

/** Reports the progress of an export for each picture. */
export class ExportProgress {
  readonly #start = performance.now();
  #i = 0;
  /**
   * Time in milliseconds at which drawing of the second picture began. The remaining time of the export is estimated
   * from the time since then. The preparations and the first picture, for which films are opened and the sound is
   * read, don't tell how long a picture takes.
   */
  #secondPicture = this.#start;

  constructor(
    private readonly report: ExportContext["onProgress"],
    private readonly total: number,
    private readonly fps: number,
  ) {}

  get seconds(): number {
    return (performance.now() - this.#start) / 1000;
  }

  at(i: number): void {
    this.#i = i;
    if (i === 1) this.#secondPicture = performance.now();
  }

  time(): string {
    return util.fmtShort(this.#i / this.fps);
  }

  label(): string {
    return `Khung ${this.#i + 1}/${this.total} (${this.time()})`;
  }

  step(text: string): void {
    FrameStep.stepText = text;
    const spent = (performance.now() - this.#secondPicture) / 1000;
    const left = this.#i > 1 ? (spent / (this.#i - 1)) * (this.total - this.#i) : 0;
    const estimate = left > MIN_SHOWN_SECONDS ? ` • còn ~${Math.ceil(left)} giây` : "";
    const hidden = document.hidden ? " • TAB ĐANG ẨN: trình duyệt có thể chạy chậm hơn" : "";
    const fraction = PREPARATION_SHARE + (PICTURES_SHARE * this.#i) / this.total;
    this.report(fraction, `${this.label()} — ${text}${estimate}${hidden}`);
  }
}
