/*
 * Synthetic sounds with known samples go through `PeakGatherer`, and the bins, slices and gaps it
 * returns are compared with values worked out by hand.
 */
import { expect, test } from "vitest";
import { envelope, PeakGatherer } from "./peaks";

/**
 * Gathers a sound in parts of odd lengths. The left channel rises from 0 to 1, the right one falls from 0 to -0.5.
 */
function ramp(seconds: number, mostBins?: number) {
  const gatherer = new PeakGatherer(mostBins);
  const rate = 8000;
  const total = seconds * rate;
  // A bin holds 8000 / 400 = 20 samples, so parts of 1023 samples end in the middle of bins.
  for (let at = -100; at < total; at += 1023) {
    const left = Float32Array.from({ length: Math.min(1023, total - at) }, (_, i) => (at + i) / total);
    // Samples before time 0 are never heard.
    if (at < 0) left.fill(9, 0, -at);
    gatherer.add({ t: at / rate, rate, channels: [left, left.map((value) => -value / 2)] });
  }
  return gatherer.result();
}

test("peaks stand at their time, whatever the pieces; both channels count", () => {
  const peaks = ramp(10);
  expect([peaks.rate, peaks.n, peaks.dur]).toEqual([400, 4000, 10]);
  const { low, high } = envelope(peaks, 4.99, 5)!;
  expect([low, high]).toEqual([expect.closeTo(-0.25, 3), expect.closeTo(0.5, 3)]);
  expect(envelope(peaks, 5, 4.99)).toEqual({ low, high });
  expect([envelope(peaks, -1, -0.5), envelope(peaks, 10, 11)]).toEqual([null, null]);
  // Slice 512 of 1024 begins at 5 seconds, where the left channel has reached 0.5.
  expect([peaks.peaks.length, peaks.peaks[512]]).toEqual([1024, expect.closeTo(0.5, 2)]);
});

test("a sound that is too long for the bins gets fewer of them a second, and none is lost", () => {
  const peaks = ramp(10, 1500);
  // 400 bins per second would need 4000 bins and 200 would need 2000, so the rate is halved twice.
  expect([peaks.rate, peaks.n]).toEqual([100, 1000]);
  // With equal start and end, `envelope` still reads one bin.
  expect([2.5, 5, 9.99].map((t) => envelope(peaks, t, t)!.high)).toEqual(
    [2.5, 5, 9.99].map((t) => expect.closeTo(t / 10, 2)),
  );
});

test("a sound with a gap tells where it is", () => {
  const gatherer = new PeakGatherer();
  const second = { rate: 8000, channels: [new Float32Array(8000)] };
  // The pause of 0.001 seconds before the second part is below the limit of 0.005 and counts as
  // rounding.
  for (const t of [0, 1.001, 5]) gatherer.add({ t, ...second });
  expect(gatherer.result().gaps).toEqual([{ from: 2.001, to: 5, back: 5 }]);
});
