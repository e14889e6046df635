import { expect, test } from "vitest";
import type { Box } from "../../core/box";
import { flood } from "./flood";
import { keepAlpha } from "./keep-alpha";

/**
 * Colours of the signs in test pictures: "." is empty, "," is almost transparent, "#" is ink, "+" is the soft edge of
 * ink.
 */
const INK: Record<string, number[]> = {
  ".": [0, 0, 0, 0],
  ",": [200, 9, 9, 3],
  "#": [10, 10, 10, 255],
  "+": [10, 10, 10, 120],
  x: [250, 0, 0, 255],
};

function picture(rows: string[]) {
  const data = new Uint8ClampedArray(
    rows
      .join("")
      .split("")
      .flatMap((sign) => INK[sign]!),
  );
  return { data, width: rows[0]!.length, height: rows.length };
}

function filled(rows: string[], x: number, y: number, tolerance = 0, grow = 0, frame?: Box) {
  const image = picture(rows);
  const box = flood(image, x, y, [250, 0, 0, 40], tolerance, grow, frame);
  const signs = Object.entries(INK);
  const text = rows.map((row, top) =>
    [...row]
      .map((_, left) => {
        const at = (top * row.length + left) * 4;
        const pixel = image.data.slice(at, at + 4).join();
        return signs.find(([, ink]) => ink.join() === pixel)?.[0] ?? "?";
      })
      .join(""),
  );
  return { text, box: Object.values(box) };
}

test("empty pixels are one region whatever colours they hide; ink is another", () => {
  const rows = ["..#..", "..#..", "..##.", ".,..."];
  expect(filled(rows, 0, 0).text).toEqual(["xx#xx", "xx#xx", "xx##x", "xxxxx"]);
  expect(filled(rows, 2, 0, 24).text).toEqual(["..x..", "..x..", "..xx.", ".,..."]);
});

test("a closed outline holds the paint, which grows over its soft edge as far as it is told", () => {
  const rows = ["#######", "#+++++#", "#+...+#", "#+++++#", "#######"];
  expect(filled(rows, 3, 2)).toEqual({
    text: ["#######", "#+++++#", "#+xxx+#", "#+++++#", "#######"],
    box: [2, 2, 4, 2],
  });
  expect(filled(rows, 3, 2, 24, 1)).toEqual({
    text: ["#######", "#+xxx+#", "#xxxxx#", "#+xxx+#", "#######"],
    box: [1, 1, 5, 3],
  });
});

test("a line across all that is seen parts it, though it ends in the margin", () => {
  const rows = [".......", ".......", ".#####.", ".......", "......."];
  const frame = { x0: 1, y0: 1, x1: 6, y1: 4 };
  expect(filled(rows, 3, 1, 0, 0, frame)).toEqual({
    text: ["xxxxxxx", "xxxxxxx", ".#####.", ".......", "......."],
    box: [0, 0, 6, 1],
  });
  // A click into the margin fills everything, on both sides of the line.
  expect(filled(rows, 0, 0, 0, 0, frame).text.join("")).not.toContain(".");
});

test("a region of any shape is found whole", () => {
  const rows = ["....#....", ".##.#.##.", ".#..#..#.", ".#.###.#.", ".#.....#.", ".#######.", "........."];
  const { text } = filled(rows, 3, 2);
  expect(text.join("")).not.toContain(".");
});

test("under alpha lock only colours change", () => {
  const [old, now] = [picture(["#+..#"]).data, picture(["xx.x."]).data];
  keepAlpha(now, old);
  expect([...now]).toEqual([
    ...[250, 0, 0, 255],
    ...[250, 0, 0, 120],
    ...[0, 0, 0, 0],
    ...[0, 0, 0, 0],
    ...[10, 10, 10, 255],
  ]);
});
