import "../../model";
import "..";
import { expect, test } from "vitest";
import { newLayer } from "../../model/layer";
import { Media, type SoundGap } from "../media/api";
import { followGaps } from "./gaps";
import { delaySlowSound } from "./slow-sound";

/** Returns what a player does with gaps while it plays its file from one time to another. */
function states(
  gaps: readonly SoundGap[],
  from: number,
  to: number,
  isCopyComing = false,
): [time: number, state: string][] {
  Media.items.set("m1", { id: "m1", peaks: { gaps } } as never);
  const element = { paused: false, seeking: false } as HTMLMediaElement;
  const found: [number, string][] = [];
  for (let frame = Math.round(from * 10); frame <= to * 10; frame++) {
    const state = followGaps(element, "m1", frame / 10, isCopyComing);
    if (state !== (found.at(-1)?.[1] ?? "none")) found.push([frame / 10, state]);
  }
  return found;
}

test("what follows a gap in a sound isn't heard too early, and a seek brings the sound back to its time", () => {
  const pause = { from: 2, to: 4, back: 4.5 };
  expect(states([pause], 0, 8)).toEqual([
    [2, "gap"],
    [4, "none"],
    [4.5, "early"],
    [4.6, "none"],
  ]);
  // A player that begins between the gap and the next independent picture comes across the gap, too.
  expect(states([pause], 4.2, 8).map(([, state]) => state)).toEqual(["early", "none"]);
  expect(states([pause], 4.6, 8)).toEqual([]);
  // If it will soon be heard at the right place, it is silent until then.
  expect(states([pause], 4.2, 8, true).map(([, state]) => state)).toEqual(["gap", "early", "none"]);
  // Single lost packets can't be heard, but many of them add up.
  const lost = Array.from({ length: 5 }, (_, i) => ({ from: i + 1, to: i + 1.02, back: i + 1.02 }));
  expect(states(lost.slice(0, 2), 0, 8)).toEqual([]);
  expect(states(lost, 0, 8).filter(([, state]) => state === "early")).toHaveLength(1);
});

test.each([
  [1, 0],
  [2, 0],
  [0.5, 0.045],
  [0.25, 0.135],
])(
  "sound at speed %d is delayed by %d s, as far as browsers play it ahead of its picture",
  async (speed, delay) => {
    const context = new OfflineAudioContext(1, 48_000, 48_000);
    const layer = newLayer("a", "audio", "a", [0, 0]);
    const source = new ConstantSourceNode(context);
    const gain = new GainNode(context);
    source.connect(gain).connect(context.destination);
    source.start();
    Object.assign(layer.rt, { src: source, gain });
    delaySlowSound(layer, 0.1);
    delaySlowSound(layer, speed);
    const heard = (await context.startRendering()).getChannelData(0);
    expect(heard.findIndex((sample) => sample > 0.5) / 48_000).toBeCloseTo(delay, 2);
  },
);
