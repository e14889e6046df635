import { describe, expect, it } from "vitest";
import { stretchSound } from "./stretch";

const RATE = 48_000;
const make = (seconds: number, at: (i: number) => number) =>
  Float32Array.from({ length: seconds * RATE }, (_, i) => at(i));

describe.each([0.5, 0.8, 1.5, 2, 3])("at speed %s", (speed) => {
  const length = RATE;
  const stretch = async (source: Float32Array, start = 0) =>
    (await stretchSound({ channels: [source], rate: RATE, start, speed, length }))[0];

  it("keeps pitch and level, from the first sample to the last", async () => {
    const tone = await stretch(make(5, (i) => Math.sin((i * 2 * Math.PI * 220) / RATE)));
    expect(tone).toHaveLength(length);
    for (const from of [0, RATE / 2, RATE - 4800]) {
      const part = tone.subarray(from, from + 4800);
      const turns = part.filter((value, i) => i > 0 && value >= 0 && part[i - 1] < 0).length;
      expect(Math.abs(turns - 22)).toBeLessThanOrEqual(1);
      const power = part.reduce((sum, value) => sum + value * value, 0) / part.length;
      expect(power).toBeCloseTo(0.5, 1);
    }
  });

  it("keeps short sounds, at their place", async () => {
    const start = RATE / 10;
    // The sound is processed in blocks. Short sounds at the borders and in the middle of blocks must all be kept.
    for (let shift = 0; shift < 2048; shift += 300) {
      const at = start + (RATE / 2 + shift) * speed;
      const source = make(5, (i) => (Math.abs(i - at) < 120 ? Math.sin(i) : 0));
      const result = await stretch(source, start);
      const energy = result.reduce((sum, value) => sum + value * value, 0);
      const middle = result.reduce((sum, value, i) => sum + value * value * i, 0) / energy;
      expect(energy).toBeGreaterThan(5);
      expect(Math.abs(middle - RATE / 2 - shift) / RATE).toBeLessThan(1 / 60);
    }
  });
});

it("is silent before the sound's beginning and after its end", async () => {
  const job = { channels: [make(1, () => 1)], rate: RATE, start: -RATE, speed: 2, length: 2 * RATE };
  const [result] = await stretchSound(job);
  const levels = [0.2, 0.75, 1.5].map((t) => Math.round(result[t * RATE] * 100) / 100);
  expect(levels).toEqual([0, 1, 0]);
});
