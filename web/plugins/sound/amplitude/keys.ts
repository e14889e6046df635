import { App } from "../../../core/app";
import type { Layer, PropValue } from "../../../core/records";
import { Anim, accessors } from "../../../model/anim/api";
import { scheduleTimelines } from "../../../panels/timeline/api";
import { pickKeys } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import { Amplitude, type AmplitudeApi, type LevelPoint } from "../amplitude-api";
import { bytesOf, isAmplitude, rateOf } from "./data";

export const SLIDER = "ampSlider";
const LABEL = "Slider (biên độ 0–100)";
const EPS = 1e-6;
const DEFAULT_TOLERANCE = 0.5;
const ROUNDING = 1e-9;

accessors.add({
  id: "amplitude-slider",
  match: (prop) => prop === SLIDER,
  get: () => 0,
  set() {},
  label: () => LABEL,
  dim: 1,
  keysOnly: true,
  list: (layer) => (isAmplitude(layer) ? [{ prop: SLIDER, label: LABEL }] : []),
});

const rounded = (value: number, digits: number) => Number(value.toFixed(digits));

/**
 * Drops points that deviate by at most `tolerance` from the line between the remaining points.
 *
 * Each dropped point narrows the range of slopes that the line from the last kept point may have. Therefore the time
 * grows only linearly with the number of points, even for an hour of silence.
 */
export function withoutNeedlessPoints(points: readonly LevelPoint[], tolerance: number): LevelPoint[] {
  if (points.length <= 2) return [...points];
  const kept = [points[0]!];
  let [low, high] = [-Infinity, Infinity];
  for (let i = 1; i < points.length; i++) {
    const { t, v } = points[i]!;
    const slopeTo = (value: number) => (value - kept.at(-1)!.v) / Math.max(1e-9, t - kept.at(-1)!.t);
    if (slopeTo(v) < low - ROUNDING || slopeTo(v) > high + ROUNDING) {
      kept.push(points[i - 1]!);
      [low, high] = [-Infinity, Infinity];
    }
    [low, high] = [Math.max(low, slopeTo(v - tolerance)), Math.min(high, slopeTo(v + tolerance))];
  }
  return [...kept, points.at(-1)!];
}

/**
 * Returns how many numbers a value of the property consists of, for example 2 for a position. Returns 0 if keyframes
 * with numbers can't be pasted onto the property.
 */
function numbersPerValue(layer: Layer, prop: string): number {
  const def = Anim.PROPS[prop] ?? accessors.sorted().find((one) => one.match(prop));
  const value = Anim.valueRaw(layer, prop, App.state.time);
  const count = Array.isArray(value) ? value.length : (def?.dim ?? 1);
  return def && count <= 2 ? count : 0;
}

/** Pastes keyframes onto a property as one undo step, and reports the result to the user. */
export function pasteOnto(points: readonly LevelPoint[], layer: Layer, prop: string): void {
  const paste = () => Amplitude.pasteKeys(points, layer, prop, App.state.time);
  const ids = App.edit("Dán keyframe biên độ", paste, { change: { source: "timeline" } });
  pickKeys(ids);
  scheduleTimelines();
  if (!ids.length) UI.toast("Thuộc tính này không nhận được keyframe số", "warn");
  else UI.toast(`Đã dán ${ids.length} keyframe biên độ vào ${Anim.propLabel(layer, prop)}`);
}

export const sliderKeys = {
  keysFromData(layer, { tol = DEFAULT_TOLERANCE } = {}) {
    if (!isAmplitude(layer)) return [];
    const bytes = bytesOf(layer);
    const fps = rateOf(layer);
    const { start, dur, srcOffset = 0 } = layer;
    const points: LevelPoint[] = [];
    for (let i = Math.max(0, Math.floor(srcOffset * fps - EPS)); i < bytes.length; i++) {
      const t = start + i / fps - srcOffset;
      if (t >= start + dur - EPS) break;
      if (t >= start - EPS) points.push({ t: rounded(t, 6), v: Math.round((bytes[i]! / 255) * 1000) / 10 });
    }
    return withoutNeedlessPoints(points, tol);
  },

  makeKeys(layer, { tol = Amplitude.keysPrefs.load().tol } = {}) {
    const points = Amplitude.keysFromData(layer, { tol });
    layer.keys[SLIDER] = [];
    layer.expanded = true;
    const keys = points.map(({ t, v }) => Anim.setKey(layer, SLIDER, t, v));
    for (const key of keys) Anim.setInterp(key, "linear");
    return layer.keys[SLIDER];
  },

  pasteKeys(points, layer, prop, time) {
    const width = numbersPerValue(layer, prop);
    if (!width || !points.length) return [];
    const first = Math.min(...points.map(({ t }) => t));
    layer.expanded = true;
    const keys = points.map(({ t, v, interp = "linear" }) => {
      const value: PropValue = width === 2 ? [v, v] : v;
      const key = Anim.setKey(layer, prop, Math.max(0, time + t - first), value);
      Anim.setInterp(key, interp);
      return key.id;
    });
    return [...new Set(keys)];
  },

  pasteFromKeyClip({ items }) {
    const { selectedProp } = App.state;
    const layer = App.getLayer(selectedProp?.layerId);
    const own = items.length > 0 && items.every(({ prop }) => prop === SLIDER);
    if (!own || !selectedProp || !layer || selectedProp.prop === SLIDER) return false;
    const points = items.map(({ t, v, interp }) => ({ t, v: Array.isArray(v) ? v[0]! : v, interp }));
    pasteOnto(points, layer, selectedProp.prop);
    return true;
  },
} satisfies Partial<AmplitudeApi>;
