import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import "../../model/anim/api";
import type { NestingStep } from "../../model/project/within";
import { Engine, type EngineApi } from "./api";
import { finite, heardGain, layerGain, silent, steadyGain } from "./layer-gain";
import { type MediaVisit, mediaVisits } from "./walk";

/** A change of gain takes this long while sound plays: at once, it would click. */
const RAMP = 0.025;
const CURVE_STEP = 0.01;
/** The next frame's sync replaces the curve; it only has to outlast a late frame. */
const CURVE_LENGTH = 0.25;

/** Most clips keep their gain: the sync of each frame is enough for them. */
function gainChanges(layer: Layer, above: NestingStep | null): boolean {
  return !steadyGain(layer) || (above !== null && gainChanges(above.layer, above.above));
}

/** The gain with which a clip is heard a little later. */
function gainAfter(layer: Layer, { context, above }: MediaVisit, seconds: number): number {
  if (silent(layer, context)) return 0;
  let gain = layerGain(layer, context.t + seconds);
  for (let outer: NestingStep | null = above; outer; outer = outer.above) {
    gain *= layerGain(outer.layer, outer.t + seconds);
  }
  return finite(gain);
}

function layCurve(layer: Layer, node: GainNode, visit: MediaVisit, now: number): void {
  const length = Math.min(CURVE_LENGTH, App.project.comp.duration - App.state.time);
  const first = heardGain(layer, visit.context);
  const rate = Engine.rate || 1;
  try {
    node.gain.cancelScheduledValues(now);
    node.gain.setValueAtTime(first, now);
    let previous = first;
    for (let step = 1; step * CURVE_STEP <= length; step++) {
      const seconds = step * CURVE_STEP;
      const gain = gainAfter(layer, visit, seconds);
      if (Math.abs(gain - previous) <= 0.00001) continue;
      const from = now + (seconds - CURVE_STEP) / rate;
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
    const gain = finite(wanted);
    const now = Engine.actx?.currentTime ?? 0;
    try {
      const current = finite(node.gain.value);
      node.gain.cancelScheduledValues(now);
      if (playing && Engine.actx) {
        node.gain.setValueAtTime(current, now);
        node.gain.linearRampToValueAtTime(gain, now + RAMP);
      } else node.gain.value = gain;
    } catch {
      node.gain.value = gain;
    }
  },

  scheduleGains() {
    const { actx, playing } = Engine;
    if (!actx || !playing || !App.Volume) return;
    for (const [layer, visit] of mediaVisits()) {
      if (!layer.rt.gain || !gainChanges(layer, visit.above)) continue;
      layCurve(layer, layer.rt.gain, visit, actx.currentTime);
    }
  },
} satisfies Partial<EngineApi>;
