import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import "../../model/anim/api";
import type { NestingStep } from "../../model/project/within";
import { Engine, type EngineApi } from "./api";
import { finiteGain, hasSteadyGain, heardGain, isSilent, layerGain } from "./layer-gain";
import { type ClipOccurrence, clipOccurrences } from "./walk";

/** Seconds in which the gain changes while sound plays. A sudden change would click. */
const RAMP_SECONDS = 0.025;
/** Seconds between two points of a gain curve. */
const CURVE_STEP_SECONDS = 0.01;
/** Length of a gain curve in seconds. The next frame replaces the curve, so it only has to outlast a late frame. */
const CURVE_SECONDS = 0.25;

/**
 * Whether the gain of a layer is animated. If the layer is in a nested composition, the layers that show this
 * composition count too; `above` is the innermost of them.
 */
function isAnimated(layer: Layer, above: NestingStep | null): boolean {
  return !hasSteadyGain(layer) || (above !== null && isAnimated(above.layer, above.above));
}

/**
 * Whether the gain of the clip changes while it plays. Only such clips need a gain curve. If the clip's composition is
 * nested several times, the clip may be heard in several places at once: `above` and `others`.
 */
const gainChanges = (layer: Layer, { above, others = [] }: ClipOccurrence): boolean =>
  [above, ...others.map((other) => other.above)].some((place) => isAnimated(layer, place));

/** Returns the product of the gains that the layers around a clip will have after the given number of seconds. */
function gainAround(above: NestingStep | null, seconds: number): number {
  let gain = 1;
  for (let outer = above; outer; outer = outer.above) gain *= layerGain(outer.layer, outer.t + seconds);
  return gain;
}

/**
 * Returns the gain that a clip will have after the given number of seconds, including the gains of the nested
 * compositions around it. If the clip is heard in several places at once, the gains of these places are added.
 */
function gainAfter(layer: Layer, { context, above, others = [] }: ClipOccurrence, seconds: number): number {
  if (isSilent(layer, context)) return 0;
  const around = others.reduce(
    (sum, other) => sum + gainAround(other.above, seconds),
    gainAround(above, seconds),
  );
  return finiteGain(layerGain(layer, context.t + seconds) * around);
}

function scheduleCurve(layer: Layer, node: GainNode, occurrence: ClipOccurrence, now: number): void {
  const length = Math.min(CURVE_SECONDS, App.project.comp.duration - App.state.time);
  const first = heardGain(layer, occurrence.context);
  const rate = Engine.rate || 1;
  try {
    node.gain.cancelScheduledValues(now);
    node.gain.setValueAtTime(first, now);
    let previous = first;
    for (let step = 1; step * CURVE_STEP_SECONDS <= length; step++) {
      const seconds = step * CURVE_STEP_SECONDS;
      const gain = gainAfter(layer, occurrence, seconds);
      if (Math.abs(gain - previous) <= 0.00001) continue;
      const from = now + (seconds - CURVE_STEP_SECONDS) / rate;
      if (from > now + 0.002) node.gain.setValueAtTime(previous, from);
      node.gain.linearRampToValueAtTime(gain, Math.max(now + seconds / rate, now + 0.003));
      previous = gain;
    }
  } catch {
    node.gain.value = first;
  }
}

export const gains = {
  applyGain(node, wanted, playing) {
    if (!node) return;
    const gain = finiteGain(wanted);
    const now = Engine.actx?.currentTime ?? 0;
    try {
      const current = finiteGain(node.gain.value);
      node.gain.cancelScheduledValues(now);
      if (playing && Engine.actx) {
        node.gain.setValueAtTime(current, now);
        node.gain.linearRampToValueAtTime(gain, now + RAMP_SECONDS);
      } else node.gain.value = gain;
    } catch {
      node.gain.value = gain;
    }
  },

  scheduleGains() {
    const { actx, playing } = Engine;
    if (!actx || !playing || !App.Volume) return;
    for (const [layer, occurrence] of clipOccurrences()) {
      if (!layer.rt.gain || !gainChanges(layer, occurrence)) continue;
      scheduleCurve(layer, layer.rt.gain, occurrence, actx.currentTime);
    }
  },
} satisfies Partial<EngineApi>;
