import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Media, type MediaPeaks } from "../../../engine/media/api";
import { waveformKey } from "../../../engine/sound/looks";
import { Tracks } from "../../../model/tracks/api";
import type { BarPart } from "../../../panels/timeline/api";
import { Volume } from "../volume-api";
import "./wave.css";

const MIN_WIDTH_PX = 3;
const MIN_HEIGHT_PX = 16;
const BAR_HEIGHT_PX = 22;
/** Width in pixels of one canvas. The waveform of a clip consists of several canvases. */
const CANVAS_WIDTH_PX = 400;

/**
 * The waveform on a clip's bar in the timeline. It consists of several canvases. Only those near the visible part
 * exist, so scrolling draws few new ones.
 */
class BarWave {
  readonly el = util.h("div", { class: "svl-vol" });
  /** Contains everything on which the drawn waveform depends. If it changes, all canvases are drawn again. */
  #looks = "";
  #canvases = new Map<number, HTMLCanvasElement>();

  show(layer: Layer, pps: number, { from, to, height }: BarPart): void {
    const item = Media.get(layer.data.mediaId);
    const peaks = Volume.ensurePeaks(item);
    const color = Tracks.clipColor(layer);
    const looks = [pps, layer.dur, height, devicePixelRatio, color, waveformKey(layer, item)].join("|");
    const isSame = looks === this.#looks;
    this.#looks = looks;
    const [first, end] = peaks
      ? [Math.floor(from / CANVAS_WIDTH_PX), Math.ceil(to / CANVAS_WIDTH_PX)]
      : [0, 0];
    const kept = new Map<number, HTMLCanvasElement>();
    const free: HTMLCanvasElement[] = [];
    for (const [i, canvas] of this.#canvases) {
      if (isSame && i >= first && i < end) kept.set(i, canvas);
      else free.push(canvas);
    }
    this.#canvases = kept;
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
    const from = i * CANVAS_WIDTH_PX;
    const width = Math.min(CANVAS_WIDTH_PX, Math.max(MIN_WIDTH_PX, Math.round(layer.dur * pps)) - from);
    if (!free) this.el.append(canvas);
    canvas.style.left = `${from}px`;
    Volume.sizeWaveCanvas(canvas, width, Math.max(MIN_HEIGHT_PX, height || BAR_HEIGHT_PX));
    Volume.drawWave(canvas, peaks, layer, from, pps);
    this.#canvases.set(i, canvas);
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
