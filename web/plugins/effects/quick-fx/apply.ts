/*
 * Applies a quick effect to a layer by turning its recipe into keyframes. `choose` settles
 * strength, length and anchor, `startOf` finds the start, and the planned tracks are then written
 * in a single edit. Calls that don't bring their own intensity or duration use the shared
 * `settings`, which the setters change.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { hasPosition } from "../../../model/layer";
import { momentOf } from "../../../model/moment";
import { Project } from "../../../model/project/api";
import { watchOverruled } from "../../../tools/overruled";
import { UI } from "../../../ui/api";
import { type ApplyOptions, type EffectAnchor, QuickFx, type QuickFxApi } from "../quick-fx-api";
import { DEFORMATIONS } from "./course";
import { readRecipe } from "./packs";
import { planTrack, writeTracks } from "./tracks";

/**
 * Effects describe the time `at` of a keyframe either as a fraction of the effect's duration (0 to 1) or in seconds
 * (above 1). The limit is slightly larger than 1, to allow for rounding errors.
 */
const MAX_FRACTION = 1.0001;

const settings = { intensity: 100, duration: 0.6 };

/**
 * Recipes can come from imported packs, so they may name properties that don't exist here.
 * `Object.hasOwn` keeps inherited names such as "constructor" from counting as known.
 */
const isKnown = (prop: string) =>
  Object.hasOwn(DEFORMATIONS, prop) ||
  Object.hasOwn(Anim.PROPS, prop) ||
  Anim.accessors.some((accessor) => accessor.match(prop));

/** Returns when the effect begins. If the playhead is behind the clip's end, the effect ends with the clip. */
function startOf(layer: Layer, anchor: EffectAnchor, dur: number, playhead: number): number {
  // In a clip from 2 s to 6 s, an effect of 0.6 s at the end starts at 5.4 s. If the effect is
  // longer than the clip, the start would lie before the clip, so it is raised to the clip's start
  // below.
  const out = Project.layerEnd(layer) - dur;
  const isOver = momentOf(layer, playhead) < playhead;
  const start = anchor === "in" ? layer.start : anchor === "out" || isOver ? out : playhead;
  return Math.max(layer.start, start);
}

/**
 * Null is tested separately, because `Number(null)` is 0 and would pass as a real value. Numeric
 * strings are converted.
 */
const numberOr = (value: unknown, other: number) =>
  value === undefined || value === null || !Number.isFinite(Number(value)) ? other : Number(value);

function choose(effect: { intensity: number; anchor: EffectAnchor }, options: ApplyOptions) {
  const intensity = numberOr(options.intensity, settings.intensity);
  // Both intensities are multiplied: 50 percent of an effect with the intensity 1.2 gives 0.6. The
  // minimum duration keeps the keyframes of an effect from all falling on the same time.
  return {
    amp: Math.max(0, (intensity / 100) * numberOr(effect.intensity, 1)),
    dur: Math.max(0.05, numberOr(options.duration, settings.duration)),
    anchor: options.anchor ?? effect.anchor ?? "playhead",
  };
}

export const applying = {
  applyEffect(effect, options = {}) {
    const layer = options.layer ?? App.getSelectedLayer();
    if (!layer || !hasPosition(layer)) {
      UI.toast("Chọn một lớp hình để áp hiệu ứng", "warn");
      return null;
    }
    const { amp, dur, anchor } = choose(effect, options);
    const start = startOf(layer, anchor, dur, options.t0 ?? App.state.time);
    const { tracks, colorOn } = readRecipe(effect.recipe);
    // Empty tracks and unknown properties are dropped here, so they are missing from the counts in
    // the message and in the result too.
    const written = Object.entries(tracks).filter(([prop, keys]) => keys.length && isKnown(prop));
    // With a start of 2 s and a duration of 0.6 s, `at` 0.5 gives 2.3 s, and `at` 1.5 gives 3.5 s,
    // before snapping.
    const timeOf = (at: number) => util.snapTime(at > MAX_FRACTION ? start + at : start + at * dur);
    const times = [0, 0.25, 0.5, 0.75, 1].map((part) => start + part * dur);
    // This must be set up before the edit, while the layer is still unchanged. The function it
    // returns is called after the edit.
    const tellOverruled = watchOverruled([layer], ["pos", "rotation", "scale"], times, "không theo hiệu ứng");
    App.edit(`Hiệu ứng: ${effect.name || "Nhanh"}`, () => {
      // All tracks are planned before `writeTracks` runs, so no plan sees keyframes that this call
      // has written.
      writeTracks(
        layer,
        written.map(([prop, keys]) => planTrack(layer, prop, keys, timeOf, amp)),
        anchor === "playhead",
      );
      // An effect can only switch the colour correction on. Without the flag, the layer's setting
      // stays as it is.
      if (colorOn) Object.assign(layer, { colorOn: true });
    });
    Renderer.request();
    const keys = written.reduce((sum, [, list]) => sum + list.length, 0);
    const props = written.length;
    const count = keys ? `: ${keys} keyframe / ${props} thuộc tính` : "";
    UI.toast(`Đã áp "${effect.name || "Hiệu ứng"}"${count}`, "ok");
    tellOverruled();
    return { keys, props, t0: start, dur };
  },

  findEffect(id) {
    // The built-in pack comes first, so its effect wins if an imported one has the same id.
    const all = [QuickFx.builtinPack(), ...QuickFx.currentPacks()].flatMap((pack) => pack.effects);
    return all.find((effect) => effect.id === id) ?? null;
  },

  setIntensity(value) {
    // Input that isn't a number becomes 0, as do negative values.
    settings.intensity = Math.max(0, Number(value) || 0);
  },

  setDuration(value) {
    // Both 0 and invalid input give the default of 0.6 s, while 0.01 is raised to 0.05.
    settings.duration = Math.max(0.05, Number(value) || 0.6);
  },

  intensity: () => settings.intensity,
  duration: () => settings.duration,
} satisfies Partial<QuickFxApi>;
