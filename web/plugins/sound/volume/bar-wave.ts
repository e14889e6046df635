import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Media, type MediaPeaks } from "../../../engine/media/api";
import { soundLooks } from "../../../engine/sound/looks";
import { Tracks } from "../../../model/tracks/api";
import type { BarPart } from "../../../panels/timeline/api";
import { Volume } from "../volume-api";
import "./wave.css";

const NARROWEST = 3;
const LOWEST = 16;
const BAR_HEIGHT = 22;
/** The width of a piece in pixels. */
const PIECE = 400;

/**
 * The wave on a clip's bar, in pieces: only those near the visible part exist, and scrolling draws only what comes
 * into sight.
 */
class BarWave {
  readonly el = util.h("div", { class: "svl-vol" });
  #looks = "";
  #pieces = new Map<number, HTMLCanvasElement>();

  show(layer: Layer, pps: number, { from, to, height }: BarPart): void {
    const item = Media.get(layer.data.mediaId);
    const peaks = Volume.ensurePeaks(item);
    const color = Tracks.clipColor(layer);
    const looks = [pps, layer.dur, height, devicePixelRatio, color, soundLooks(layer, item)].join("|");
    const same = looks === this.#looks;
    this.#looks = looks;
    const [first, end] = peaks ? [Math.floor(from / PIECE), Math.ceil(to / PIECE)] : [0, 0];
    const kept = new Map<number, HTMLCanvasElement>();
    const free: HTMLCanvasElement[] = [];
    for (const [i, canvas] of this.#pieces) {
      if (same && i >= first && i < end) kept.set(i, canvas);
      else free.push(canvas);
    }
    this.#pieces = kept;
    for (let i = first; i < end; i++)
      if (!kept.has(i)) this.#draw(i, free.shift(), peaks, layer, pps, height);
    for (const canvas of free) canvas.remove();
  }

  #draw(
    i: number,
    free: HTMLCanvasElement | undefined,
    peaks: MediaPeaks | null,
    layer: Layer,
    pps: number,
    height: number,
  ): void {
    const canvas = free ?? util.h("canvas", { class: "svl-vol-wave" });
    const from = i * PIECE;
    const width = Math.min(PIECE, Math.max(NARROWEST, Math.round(layer.dur * pps)) - from);
    if (!free) this.el.append(canvas);
    canvas.style.left = `${from}px`;
    Volume.sizeWaveCanvas(canvas, width, Math.max(LOWEST, height || BAR_HEIGHT));
    Volume.drawWave(canvas, peaks, layer, from, pps);
    this.#pieces.set(i, canvas);
  }
}

const waves = new WeakMap<HTMLElement, BarWave>();

export function showOn(bar: HTMLElement, layer: Layer, pps: number, part: BarPart): void {
  const wave = waves.get(bar) ?? new BarWave();
  waves.set(bar, wave);
  bar.prepend(wave.el);
  wave.show(layer, pps, part);
  bar.classList.toggle("waved", !layer.muted && wave.el.childElementCount > 0);
}
