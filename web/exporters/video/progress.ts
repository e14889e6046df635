import type { ExportContext } from "../../core/defs";
import { util } from "../../core/util";
import { FrameStep } from "../../engine/frame-step/api";

/** The share of the bar for the sound before the pictures, and for the pictures. */
const BEFORE = 0.02;
const PICTURES = 0.97;
/** Shorter estimates only flicker. */
const WORTH_TELLING = 2;

/** Tells about one export, picture by picture. */
export class ExportProgress {
  readonly #start = performance.now();
  #i = 0;
  /** When the pictures began: what came before says nothing about how long they take. */
  #firstPicture = this.#start;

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
    if (i === 0) this.#firstPicture = performance.now();
  }

  time(): string {
    return util.fmtShort(this.#i / this.fps);
  }

  label(): string {
    return `Khung ${this.#i + 1}/${this.total} (${this.time()})`;
  }

  mixing(fraction: number, text?: string): void {
    this.report(BEFORE * fraction, text || `Trộn âm thanh... ${Math.round(fraction * 100)}%`);
  }

  step(text: string): void {
    FrameStep.stepText = text;
    const spent = (performance.now() - this.#firstPicture) / 1000;
    const left = this.#i > 0 ? (spent / this.#i) * (this.total - this.#i) : 0;
    const estimate = left > WORTH_TELLING ? ` • còn ~${Math.ceil(left)} giây` : "";
    const hidden = document.hidden ? " • TAB ĐANG ẨN: trình duyệt có thể chạy chậm hơn" : "";
    const fraction = BEFORE + (PICTURES * this.#i) / this.total;
    this.report(fraction, `${this.label()} — ${text}${estimate}${hidden}`);
  }
}
