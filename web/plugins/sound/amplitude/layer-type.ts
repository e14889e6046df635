import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { layerTypes } from "../../../core/registry";
import { util } from "../../../core/util";
import { type BarPart, barDecorators } from "../../../panels/timeline/api";
import { bytesOf, dataOf, EMPTY, isAmplitude, rateOf } from "./data";
import { removeTime } from "./remove-time";

const GRAPH = "rgba(255,255,255,0.75)";

layerTypes.add({
  id: "amplitude",
  label: "Biên độ (Amplitude)",
  icon: "wave",
  color: "#d9962b",
  creatable: false,
  paints: "nothing",
  defaultDuration: 5,

  create(layer, { name, data, dur }) {
    layer.name = String(name ?? "Biên độ");
    layer.data = { ...EMPTY, ...(data as object) };
    layer.dur = Number(dur ?? dataOf(layer).duration) || 5;
  },

  inStepWith: (layer) => App.getLayer(dataOf(layer).srcId),
  removeTime,

  mediaDuration: (layer) => Number(dataOf(layer).duration) || 0,
  getSize: () => ({ w: 0, h: 0 }),
});

/**
 * An amplitude layer stores the loudness of a sound. Draws the loudness as a graph on the visible part of the layer's
 * clip in the timeline. `pps`: pixels per second.
 */
function graph(layer: Layer, pps: number, { from, to, height }: BarPart): HTMLCanvasElement {
  const bytes = bytesOf(layer);
  const left = Math.max(0, Math.floor(from));
  const width = Math.max(2, Math.round(Math.min(to, layer.dur * pps) - left));
  const canvas = util.h("canvas", { class: "amp-graph", width, height });
  canvas.style.left = `${left}px`;
  const ctx = canvas.getContext("2d")!;
  ctx.fillStyle = GRAPH;
  for (let x = 0; x < width; x++) {
    const frame = Math.floor(((left + x) / pps + (layer.srcOffset || 0)) * rateOf(layer));
    const level = (bytes[Math.min(bytes.length - 1, frame)] ?? 0) / 255;
    const top = Math.max(1, level * height);
    ctx.fillRect(x, height - top, 1, top);
  }
  return canvas;
}

barDecorators.add({
  id: "amplitude",
  order: 15,
  shows(layer, part) {
    if (!isAmplitude(layer)) return "";
    const { values = "" } = dataOf(layer);
    return [layer.dur, layer.srcOffset, values.length, ...Object.values(part)].join();
  },
  decorate(bar, layer, pps, part) {
    if (isAmplitude(layer) && bytesOf(layer).length) bar.prepend(graph(layer, pps, part));
  },
});
