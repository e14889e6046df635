import type { ClassifyOptions, LipFeatures, MouthSegment, MouthShape } from "../lip-sync-api";

/** Sound below this loudness counts as silence, even in a very quiet recording. */
const MIN_VOICE_RMS = 0.0001;
/**
 * The loudness of each frame is compared with that of the loud frames in the same recording. This percentile stands for
 * the loud frames, because a single noise would raise the maximum.
 */
const REFERENCE_PERCENTILE = 0.95;
/**
 * Longest silence between two sounds, in seconds, for which the lips are closed. In a longer silence, the mouth shows
 * its picture for rest.
 */
const MAX_CLOSED_LIPS_S = 0.12;

function referenceLoudness(features: readonly LipFeatures[]): number {
  const sorted = features.map(({ rms }) => rms).sort((a, b) => a - b);
  return Math.max(
    sorted[Math.min(sorted.length - 1, Math.floor(REFERENCE_PERCENTILE * sorted.length))] || 0,
    1e-6,
  );
}

function shapeOf({ rms, zcr, low, high, cen }: LipFeatures, level: number, silence: number): MouthShape {
  if (level < silence || rms < MIN_VOICE_RMS) return "rest";
  if (high > 0.45 || (zcr > 0.3 && high > 0.25)) return "e";
  if (low > 0.75 && cen < 750) return "o";
  return level >= 0.4 ? "a" : "e";
}

function runsOf(shapes: readonly MouthShape[]): MouthSegment[] {
  const runs: MouthSegment[] = [];
  for (const [f, v] of shapes.entries()) {
    const last = runs.at(-1);
    if (last?.v === v) last.n++;
    else runs.push({ v, f, n: 1 });
  }
  return runs;
}

/** Changes short silence between two sounds to closed lips, as in M, B and P. */
function closeLips(runs: readonly MouthSegment[], fps: number): void {
  const longest = Math.max(1, Math.round(MAX_CLOSED_LIPS_S * fps));
  for (const run of runs.slice(1, -1)) if (run.v === "rest" && run.n <= longest) run.v = "mbp";
}

/**
 * Removes open mouth shapes that last for fewer than `minFrames` frames. The mouth shape before them is shown for
 * longer instead.
 *
 * `v` is the mouth shape, such as "mbp" for closed lips, and `n` is the number of frames.
 */
function withoutShortShapes(runs: readonly MouthSegment[], minFrames: number): MouthSegment[] {
  const kept: MouthSegment[] = [];
  for (const run of runs) {
    const last = kept.at(-1);
    const tooShort = run.n < minFrames && run.v !== "mbp" && run.v !== "rest";
    if (last && (tooShort || last.v === run.v)) last.n += run.n;
    else kept.push(run);
  }
  return kept;
}

/** Finds the mouth shapes of measured speech. `features` holds one measurement for each frame. */
export function classify(features: readonly LipFeatures[], options: ClassifyOptions = {}): MouthSegment[] {
  const { sens = 0.12, minHold = 2, fps = 30 } = options;
  const reference = referenceLoudness(features);
  const runs = runsOf(features.map((one) => shapeOf(one, one.rms / reference, sens)));
  closeLips(runs, fps);
  return withoutShortShapes(runs, Math.max(1, minHold));
}
