/*
 * Checks the correction formula on single pixels with known results, then the mask, and last that
 * applyRGB and gradePixels agree. The pixel cases run through one helper, which also checks the
 * neighbours of the pixel.
 */
import { expect, test } from "vitest";
import { applyRGB, type Grade, gradePixels } from "./formula";

const NEUTRAL: Grade = {
  brightness: 0,
  contrast: 0,
  exposure: 0,
  saturation: 0,
  hue: 0,
  temperature: 0,
  tint: 0,
};

type Pixel = [number, number, number, number];

/**
 * Puts an empty pixel before two equal ones. The empty one must keep its bytes, and the equal ones
 * must match, although the second may reuse the first one's result.
 */
function graded([...pixel]: Pixel, grade: Partial<Grade>, mask?: number): number[] {
  const data = new Uint8ClampedArray([9, 9, 9, 0, ...pixel, ...pixel]);
  // Just the alpha bytes are filled, because gradePixels takes the strength from the top byte of
  // each mask pixel.
  const weights =
    mask === undefined ? null : new Uint8ClampedArray([0, 0, 0, 0, 0, 0, 0, mask, 0, 0, 0, mask]);
  gradePixels(data, { ...NEUTRAL, ...grade }, weights);
  expect([...data.slice(0, 4)]).toEqual([9, 9, 9, 0]);
  expect(data.slice(8)).toEqual(data.slice(4, 8));
  return [...data.slice(4, 8)];
}

// Temperature 100 adds 0.35 · 255 = 89.25 to red and takes it from blue: 128 becomes 217 and 39.
test.each<[Pixel, Partial<Grade>, Pixel]>([
  [[128, 128, 128, 255], { temperature: 100 }, [217, 128, 39, 255]],
  [[128, 128, 128, 255], { tint: 100 }, [90, 217, 90, 255]],
  [[255, 0, 0, 255], { hue: 180 }, [0, 152, 153, 255]],
  [[255, 0, 0, 255], { saturation: -100 }, [76, 76, 76, 255]],
  [[100, 100, 100, 255], { exposure: 1 }, [200, 200, 200, 255]],
  [[10, 200, 30, 77], { brightness: -100 }, [0, 0, 0, 77]],
  // Values are clamped only at the end. The exposure makes the colour too bright, and the brightness brings it back.
  [[200, 200, 200, 255], { exposure: 1, brightness: -100 }, [145, 145, 145, 255]],
  [[100, 100, 100, 255], { brightness: 250 }, [255, 255, 255, 255]],
])("%j with %j gives %j", (pixel, grade, expected) => {
  expect(graded(pixel, grade)).toEqual(expected);
});

test("a mask gives the strength in each pixel", () => {
  // Exposure 1 doubles 100 to 200. A mask of 128 is a strength of about 0.502, which gives 150.2
  // and so 150.
  const result = [0, 128, 255].map((mask) => graded([100, 100, 100, 255], { exposure: 1 }, mask)[0]);
  expect(result).toEqual([100, 150, 200]);
});

test("one colour and a whole picture go through the same formula", () => {
  const grade = {
    ...NEUTRAL,
    brightness: 12,
    contrast: 30,
    exposure: 0.4,
    saturation: 60,
    hue: 40,
    temperature: -35,
    tint: 20,
  };
  const pixel: Pixel = [180, 90, 40, 255];
  const [r, g, b] = pixel.map((x) => x / 255) as Pixel;
  // Rounds as gradePixels does, half upwards, so the results can be compared exactly.
  const expected = applyRGB(r, g, b, grade).map((x) => Math.floor(x * 255 + 0.5));
  expect(graded(pixel, grade).slice(0, 3)).toEqual(expected);
});
