import type { ClassifyOptions, LipFeatures, MouthSegment, MouthShape } from "../lip-sync-api";

/** Fainter than this is silence, however quiet the rest is. */
const FAINTEST = 0.0001;
/** So many of the frames are at most as loud as the reference. */
const USUAL = 0.95;
/** Lips close for at most so many seconds within speech. */
const LIPS = 0.12;

function referenceOf(features: readonly LipFeatures[]): number {
  const sorted = features.map(({ rms }) => rms).sort((a, b) => a - b);
  return Math.max(sorted[Math.min(sorted.length - 1, Math.floor(USUAL * sorted.length))] || 0, 1e-6);
}

function shapeOf({ rms, zcr, low, high, cen }: LipFeatures, level: number, silence: number): MouthShape {
  if (level < silence || rms < FAINTEST) return "rest";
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

/** Short silence between sounds is that of closed lips. */
function closeLips(runs: readonly MouthSegment[], fps: number): void {
  const longest = Math.max(1, Math.round(LIPS * fps));
  for (const run of runs.slice(1, -1)) if (run.v === "rest" && run.n <= longest) run.v = "mbp";
}

/** Open shapes that are too short to be seen go to the one before. */
function held(runs: readonly MouthSegment[], least: number): MouthSegment[] {
  const kept: MouthSegment[] = [];
  for (const run of runs) {
    const last = kept.at(-1);
    const tooShort = run.n < least && run.v !== "mbp" && run.v !== "rest";
    if (last && (tooShort || last.v === run.v)) last.n += run.n;
    else kept.push(run);
  }
  return kept;
}

/** The mouth shapes of measured speech, one measurement for each frame. */
export function classify(features: readonly LipFeatures[], options: ClassifyOptions = {}): MouthSegment[] {
  const { sens = 0.12, minHold = 2, fps = 30 } = options;
  const reference = referenceOf(features);
  const runs = runsOf(features.map((one) => shapeOf(one, one.rms / reference, sens)));
  closeLips(runs, fps);
  return held(runs, Math.max(1, minHold));
}
