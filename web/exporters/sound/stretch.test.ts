/*
 * Runs made-up sounds through `Stretcher` and measures the result, since a stretched wave can't be
 * compared with its source sample by sample. `stretch` serves the source from memory and joins the
 * parts it gets. The tests then check pitch, level, timing, silence around the sound, and that
 * splitting the work changes nothing.
 */
import { describe, expect, it } from "vitest";
import { Stretcher } from "./stretch";

const RATE = 48_000;
const make = (seconds: number, at: (i: number) => number) =>
  Float32Array.from({ length: seconds * RATE }, (_, i) => at(i));

/**
 * Changes the speed of a sound. The result has one second. It is made in `parts`, given by their numbers of samples.
 */
async function stretch(
  source: Float32Array,
  speed: number,
  start = 0,
  parts = [RATE],
): Promise<Float32Array> {
  const read = async (first: number, length: number) => {
    const part = new Float32Array(length);
    const from = Math.max(0, first);
    // Samples outside the source stay 0, because `Stretcher` also reads before the beginning and
    // after the end.
    part.set(source.subarray(from, Math.max(from, first + length)), from - first);
    return [part, part] as const;
  };
  const stretcher = new Stretcher({ rate: RATE, start, speed, read });
  const result = new Float32Array(RATE);
  let at = 0;
  for (const length of parts) {
    result.set((await stretcher.next(length))[0], at);
    at += length;
  }
  return result;
}

describe.each([0.5, 0.8, 1.5, 2, 3])("at speed %s", (speed) => {
  it("keeps pitch and level, from the first sample to the last", async () => {
    const tone = await stretch(
      make(5, (i) => Math.sin((i * 2 * Math.PI * 220) / RATE)),
      speed,
    );
    for (const from of [0, RATE / 2, RATE - 4800]) {
      const part = tone.subarray(from, from + 4800);
      // Counts upward zero crossings: 220 Hz gives 22 in 4800 samples (0.1 seconds). One may be
      // cut off at the border.
      const turns = part.filter((value, i) => i > 0 && value >= 0 && part[i - 1] < 0).length;
      expect(Math.abs(turns - 22)).toBeLessThanOrEqual(1);
      // The mean square of a sine wave with amplitude 1 is 0.5.
      const power = part.reduce((sum, value) => sum + value * value, 0) / part.length;
      expect(power).toBeCloseTo(0.5, 1);
    }
  });

  it("keeps short sounds, at their place", async () => {
    const start = RATE / 10;
    // The sound is processed in blocks. Short sounds at the borders and in the middle of blocks must all be kept.
    for (let shift = 0; shift < 2048; shift += 300) {
      // Source position that should land at `RATE / 2 + shift` in the result, as each output
      // sample advances the source by `speed`.
      const at = start + (RATE / 2 + shift) * speed;
      const source = make(5, (i) => (Math.abs(i - at) < 120 ? Math.sin(i) : 0));
      const result = await stretch(source, speed, start);
      const energy = result.reduce((sum, value) => sum + value * value, 0);
      // Centre of the energy, which tells where the click ended up.
      const middle = result.reduce((sum, value, i) => sum + value * value * i, 0) / energy;
      expect(energy).toBeGreaterThan(5);
      expect(Math.abs(middle - RATE / 2 - shift) / RATE).toBeLessThan(1 / 60);
    }
  });
});

it("is at its place in very slow motion", async () => {
  const beat = RATE / 5;
  const beats = make(2, (i) => Math.sin(i / 10) * Math.max(0, Math.sin((i * 2 * Math.PI) / beat)));
  const result = await stretch(beats, 0.25);
  // The first beat fills the first half of 0.8 seconds.
  const power = result.subarray(0, 0.8 * RATE).map((value) => value * value);
  const middle =
    power.reduce((sum, value, i) => sum + value * i, 0) / power.reduce((sum, value) => sum + value);
  expect(Math.abs(middle / RATE - 0.2)).toBeLessThan(0.01);
});

it("is the same sample by sample, whether it is made at once or in parts", async () => {
  const noise = make(5, (i) => Math.sin(i * i * 0.0001) * Math.sin(i / 999));
  for (const speed of [0.5, 1.3, 3]) {
    const whole = await stretch(noise, speed, 999);
    // The parts add up to `RATE`. The first is a single sample, so nearly all of its pieces must
    // be carried over to the next call.
    expect(await stretch(noise, speed, 999, [1, 1000, 30_000, RATE - 31_001])).toEqual(whole);
  }
});

it("is silent before the sound's beginning and after its end", async () => {
  const source = make(1, () => 1);
  const before = await stretch(source, 2, -RATE);
  const after = await stretch(source, 2, RATE / 2);
  // For example, at speed 2 from -1 second, 0.2 seconds reads the source at -0.6 (silent) and 0.75
  // at 0.5 (level 1).
  const levels = [before[0.2 * RATE], before[0.75 * RATE], after[0.1 * RATE], after[0.5 * RATE]];
  expect(levels.map((level) => Math.round(level * 100) / 100)).toEqual([0, 1, 1, 0]);
});
