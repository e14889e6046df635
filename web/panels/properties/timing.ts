import type { SectionPort } from "../../core/defs";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { Anim } from "../../model/anim/api";
import { longestClip, shortestClip } from "../../model/project/timing";
import { UI } from "../../ui/api";

/** Rounds the wanted length to whole frames and limits it to the length of the medium. */
const clipLength = (layer: Layer, wanted: number): number =>
  Math.min(longestClip(layer), Math.max(shortestClip(), util.snapTime(wanted)));

function moveTo(layer: Layer, wanted: number): void {
  const start = util.snapTime(Math.max(0, wanted));
  Anim.shiftKeys(layer, start - layer.start);
  layer.start = start;
}

const fade = (layer: Layer, wanted: number) => util.clamp(util.snapTime(wanted), 0, layer.dur);

interface TimeField {
  label: string;
  key: string;
  undoLabel: string;
  min?: number;
  step?: number;
  get(layer: Layer): number;
  set(layer: Layer, v: number): void;
}

const FIELDS: TimeField[] = [
  {
    label: "Bắt đầu",
    key: "start",
    undoLabel: "Dời lớp",
    min: 0,
    get: (layer) => layer.start,
    set: moveTo,
  },
  {
    label: "Kết thúc",
    key: "end",
    undoLabel: "Đổi độ dài lớp",
    get: (layer) => layer.start + layer.dur,
    set: (layer, v) => void (layer.dur = clipLength(layer, v - layer.start)),
  },
  {
    label: "Thời lượng",
    key: "dur",
    undoLabel: "Đổi độ dài lớp",
    get: (layer) => layer.dur,
    set: (layer, v) => void (layer.dur = clipLength(layer, v)),
  },
  {
    label: "Mờ dần vào",
    key: "fadeIn",
    undoLabel: "Fade in",
    min: 0,
    step: 0.1,
    get: (layer) => layer.fadeIn,
    set: (layer, v) => void (layer.fadeIn = fade(layer, v)),
  },
  {
    label: "Mờ dần ra",
    key: "fadeOut",
    undoLabel: "Fade out",
    min: 0,
    step: 0.1,
    get: (layer) => layer.fadeOut,
    set: (layer, v) => void (layer.fadeOut = fade(layer, v)),
  },
];

export function buildTiming(body: HTMLElement, port: SectionPort): void {
  for (const { label, key, undoLabel, min, step = 0.05, get, set } of FIELDS) {
    const field = UI.field.number({
      min,
      step,
      decimals: 2,
      suffix: " s",
      get() {
        const layer = port.getLayer();
        return layer && get(layer);
      },
      set: (v: number) => port.edit(undoLabel, key, (layer) => set(layer, v)),
    });
    body.append(UI.row(label, port.add(field).el));
  }
}
