import { expect, test } from "vitest";
import "../../../model/test-kit";
import { newLayer } from "../../../model/layer";
import type { LipFeatures, MouthShape } from "../lip-sync-api";
import { classify } from "./classify";
import { features } from "./features";
import { shapes } from "./shapes";

const RATE = 44_100;

const layer = (...names: string[]) =>
  Object.assign(newLayer("L1", "switch", "Miệng", [0, 0]), {
    data: { items: names.map((name) => ({ name })) },
  });

test.each([
  [
    ["rest", "M", "A", "E", "O"],
    [0, 1, 2, 3, 4],
  ],
  [
    ["", "", ""],
    [0, 0, 2, 2, 2],
  ],
  [
    ["Đóng", "Mở"],
    [0, 0, 1, 1, 1],
  ],
  [
    ["mở to", "miệng ngậm", "U_tròn", "x"],
    [3, 1, 0, 0, 2],
  ],
  [
    ["mo", "Nghỉ".normalize("NFD"), "M-B", "ee"],
    [1, 2, 0, 3, 0],
  ],
  [
    ["moon", "mom"],
    [0, 0, 1, 1, 1],
  ],
  [[], [0, 0, 0, 0, 0]],
  [
    ["Miệng/M", "Miệng/A", "Miệng/O", "Miệng/E", "Miệng/Nghỉ"],
    [4, 0, 1, 3, 2],
  ],
  [
    ["Miệng A.png", "Miệng E.png", "Miệng M.png", "Miệng Nghỉ.png", "Miệng O.png"],
    [3, 2, 0, 1, 4],
  ],
  [
    ["miệng_a".normalize("NFD"), "Mồm-O", "KHẨU HÌNH E", "mouthRest.PNG", "Mieng M/B/P"],
    [3, 4, 0, 2, 1],
  ],
  [
    ["mouth 01 A", "mouth 02 E", "mouth 03 U copy", "mouth 04 M"],
    [3, 3, 0, 1, 2],
  ],
  [
    ["Miệng há", "Miệng khép"],
    [1, 1, 0, 0, 0],
  ],
  [
    ["Bé Na/Mặt/A.bmp", "Bé Na/Mặt/E.bmp", "Bé Na/Mặt/M.bmp"],
    [2, 2, 0, 1, 0],
  ],
  [
    ["O / U (tròn)", "E / I (bè)", "A (mở to)", "M / B / P (khép môi)", "Nghỉ / im lặng"],
    [4, 3, 2, 1, 0],
  ],
  [
    ["Miệng cười", "Miệng buồn", "Miệng nghỉ"],
    [2, 2, 1, 1, 1],
  ],
  [
    ["Ah", "Ee", "Oh", "Mm"],
    [3, 3, 0, 1, 2],
  ],
])("pictures named %j", (names, expected) => {
  const { rest, mbp, a, e, o } = shapes.guessMap(layer(...names));
  expect([rest, mbp, a, e, o]).toEqual(expected);
});

/** Returns a second of sound: half a second of a tone, then silence. */
function tone(frequency: number, level = 0.5): Float32Array {
  return Float32Array.from({ length: RATE }, (_, i) =>
    i < RATE / 2 ? level * Math.sin((2 * Math.PI * frequency * i) / RATE) : 0,
  );
}

test("a tone is measured by its loudness, its band and its height", () => {
  const [low, silent, outside] = features(tone(440), RATE, [0.25, 0.75, 9]);
  expect(low!.rms).toBeCloseTo(0.5 / Math.SQRT2, 2);
  expect(low!.zcr).toBeCloseTo((2 * 440) / RATE, 2);
  expect(low!.cen).toBeCloseTo(440, -1);
  expect([low!.low > 0.99, silent, outside]).toEqual([
    true,
    outside,
    { rms: 0, zcr: 0, low: 0, mid: 0, high: 0, cen: 0 },
  ]);
  const [middle] = features(tone(1200), RATE, [0.25]);
  const [high] = features(tone(5000), RATE, [0.25]);
  expect([middle!.mid > 0.99, high!.high > 0.99]).toEqual([true, true]);
});

const SOUNDS: Record<string, Partial<LipFeatures>> = {
  a: { rms: 1, low: 0.5, cen: 1000 },
  o: { rms: 1, low: 0.9, cen: 400 },
  e: { rms: 1, high: 0.6, cen: 3000 },
  _: { rms: 0.01 },
};
const spoken = (text: string) =>
  [...text].map((one) => ({ rms: 0, zcr: 0, low: 0, mid: 0, high: 0, cen: 0, ...SOUNDS[one] }));
const said = (text: string, options = {}): [MouthShape, number][] =>
  classify(spoken(text), options).map(({ v, n }) => [v, n]);

test.each<[string, string, object, [MouthShape, number][]]>([
  [
    "a pause of 4 frames closes the lips",
    "aa____aa",
    {},
    [
      ["a", 2],
      ["mbp", 4],
      ["a", 2],
    ],
  ],
  [
    "a longer one is silence",
    "aa_____aa",
    {},
    [
      ["a", 2],
      ["rest", 5],
      ["a", 2],
    ],
  ],
  [
    "so is the beginning",
    "__aa",
    {},
    [
      ["rest", 2],
      ["a", 2],
    ],
  ],
  [
    "at 60 frames a second 7 are short",
    "aa_______aa",
    { fps: 60 },
    [
      ["a", 2],
      ["mbp", 7],
      ["a", 2],
    ],
  ],
  ["what is too short to be seen goes to the shape before", "aaaaaoaaaa", {}, [["a", 10]]],
  [
    "the first shape stands",
    "oaaaa",
    {},
    [
      ["o", 1],
      ["a", 4],
    ],
  ],
  [
    "closed lips are never too short",
    "aaaaa_aaaaa",
    { minHold: 5 },
    [
      ["a", 5],
      ["mbp", 1],
      ["a", 5],
    ],
  ],
])("%s", (_, text, options, expected) => {
  expect(said(text, options)).toEqual(expected);
});

test("a quiet recording gives the shapes of a loud one", () => {
  const loud = spoken("__aa__ooo______eee");
  const quiet = loud.map((one) => ({ ...one, rms: one.rms / 50 }));
  expect(classify(quiet)).toEqual(classify(loud));
});
