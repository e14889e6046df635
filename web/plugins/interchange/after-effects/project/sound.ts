import { util } from "../../../../core/util";
import { finiteGain, hasSteadyGain, layerGain } from "../../../../engine/playback/layer-gain";
import type { AEValue } from "../../after-effects-api";
import { dropNeedlessKeys, num, r6 } from "../values";
import type { LayerJob } from "./build-state";

const EPS = 1e-6;
const SILENCE = 0.00001;
const SILENT_DB = -100;
/** Maximum difference in decibels between two volumes that sound equal. */
const INAUDIBLE_DB = 0.05;
const MIN_SAMPLES = 10;

const decibels = (gain: number): number => (gain < SILENCE ? SILENT_DB : num(20 * Math.log10(gain)));

/**
 * Returns the factor by which the layer's own volume and fades change its sound. At the outer ends of the fades, the
 * factor is 0.
 */
function gainAt({ layer }: LayerJob, t: number): number {
  const end = layer.start + layer.dur;
  if ((layer.fadeIn > 0 && t <= layer.start) || (layer.fadeOut > 0 && t >= end)) return 0;
  return Math.max(0, finiteGain(layerGain(layer, util.clamp(t, layer.start, end - EPS))));
}

function sampleTimes({ layer, fps }: LayerJob): number[] {
  const { start, dur, keys } = layer;
  const rate = Math.max(MIN_SAMPLES, fps);
  const steps = Array.from({ length: Math.ceil(dur * rate - EPS) }, (_, i) => start + i / rate);
  const all = [...steps, start + dur, ...(keys.volume ?? []).map(({ t }) => t)];
  const times = new Map(all.map((t) => [r6(t), t]));
  return [...times.values()].filter((t) => t >= start - EPS && t <= start + dur + EPS).sort((a, b) => a - b);
}

/** Returns the volume in decibels, or undefined if the source plays at its original volume. */
export function soundOf(job: LayerJob): AEValue<number> | undefined {
  const { layer } = job;
  return job.inComp(() => {
    const reference = gainAt(job, layer.start + Math.max(0, layer.fadeIn) + 0.0001);
    if (hasSteadyGain(layer)) return Math.abs(reference - 1) > EPS ? { v: decibels(reference) } : undefined;
    const keys = sampleTimes(job).map((t) => ({
      t: r6(t),
      v: decibels(gainAt(job, t)),
      i: "linear" as const,
    }));
    return { keys: dropNeedlessKeys(keys, INAUDIBLE_DB) };
  });
}
