import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import type { Row } from "../../../model/tracks/api";
import type { Lane, LaneContext } from "../../../panels/timeline/api";
import { iconEl } from "../../../ui/icons";
import { WaveX } from "../wave-lanes-api";
import { pictureFor } from "./picture";
import "./lanes.css";

const { h } = util;

/**
 * If all waveforms of a timeline row together are at most this many pixels wide, all of them are drawn. Otherwise
 * only those near the visible part are drawn.
 */
const MAX_WIDTH_AT_ONCE_PX = 48_000;

const HINT =
  "Sóng âm rõ (xổ từ nút ▸ của hàng). Sáng = biên độ × âm lượng; mờ = biên độ gốc; cam = vượt 0 dBFS";

const kindOf = (layer: Layer) => WaveX.kinds.sorted().find((kind) => kind.fits(layer));

/**
 * Returns the clips of a timeline row whose waveforms are drawn now: all clips of a short row, otherwise only those
 * near the visible part.
 */
function shownClips({ row, pps, shift, tl }: LaneContext): Layer[] {
  const clips = row.clips.filter((clip) => clip.dur > 0 && WaveX.kindOf(clip));
  const width = clips.reduce((sum, { dur }) => sum + dur * pps, 0);
  const near = ({ start, dur }: Layer) => tl.near(start * pps + shift, dur * pps);
  return width <= MAX_WIDTH_AT_ONCE_PX ? clips : clips.filter(near);
}

/**
 * Returns the canvas of a waveform, or a copy if the canvas is already shown in another timeline, because an element
 * can't be in two places.
 */
function canvasFor(canvas: HTMLCanvasElement, track: HTMLElement): HTMLCanvasElement {
  if (!canvas.isConnected || track.contains(canvas)) return canvas;
  const copy = canvas.cloneNode() as HTMLCanvasElement;
  copy.getContext("2d")!.drawImage(canvas, 0, 0);
  return copy;
}

function waveformBox(layer: Layer, pps: number, from: number, track: HTMLElement): HTMLElement {
  const left = layer.start * pps;
  const width = Math.max(2, Math.round(layer.dur * pps));
  const picture = canvasFor(WaveX.canvasOf(layer, pps, from - left), track);
  return h("div", { class: "tl-wavex-box", style: { left: `${left}px`, width: `${width}px` } }, picture);
}

const clipWithOpenLane = ({ clips }: Row): Layer =>
  clips.find((clip) => clip.wavex && WaveX.kindOf(clip)) ?? clips[0]!;

function fillLane(el: HTMLElement, row: Row, clips: readonly Layer[], pps: number, from: number): void {
  const clipOfLane = clipWithOpenLane(row);
  const kind = kindOf(clipOfLane);
  el.dataset.wavex = clipOfLane.id;
  const track = el.querySelector<HTMLElement>(".tl-track") ?? h("div", { class: "tl-track" });
  const title = HINT + (kind?.hint ?? "");
  const name = h("span", { class: "tl-name", title }, iconEl("wave", 13), kind?.label(clipOfLane));
  const boxes = clips.map((clip) => waveformBox(clip, pps, from, track));
  track.replaceChildren(...boxes);
  el.replaceChildren(h("div", { class: "tl-head" }, name), track);
}

const emptyLane = (row: Row): HTMLElement => h("div", { class: "tl-row wavex", dataset: { row: row.id } });

export function lane(context: LaneContext): Lane {
  const { row, pps, shift, tl } = context;
  const from = () => Math.max(0, tl.span.from - shift);
  return {
    key: "wave",
    make: () => emptyLane(row),
    shows: () =>
      shownClips(context)
        .map((clip) => clip.id + pictureFor(clip, pps, from() - clip.start * pps).key)
        .join(),
    fill: (el) => fillLane(el, row, shownClips(context), pps, from()),
  };
}

/** Creates a row's waveform lane with the waveforms of all clips, even of those that aren't visible now. */
export function wholeLane(row: Row, trackWidth: number, pps: number): HTMLElement {
  const el = emptyLane(row);
  const clips = row.clips.filter((clip) => clip.dur > 0 && WaveX.kindOf(clip));
  fillLane(el, row, clips, pps, 0);
  el.querySelector<HTMLElement>(".tl-track")!.style.width = `${trackWidth}px`;
  return el;
}
