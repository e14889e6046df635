import { expect, test } from "vitest";
import { copyShared, equalsCopy } from "./kept";

const layer = (x: number, more: object = {}) => ({
  pos: [x, 0],
  keys: { pos: [{ id: "k1", t: 0, v: [x, 1] }], scale: [{ id: "k2", t: 1, v: 5 }] },
  ...more,
});

test("a copy shares with the earlier one all that reads the same, and nothing with its source", () => {
  const source = layer(1);
  const first = copyShared(source);
  expect(copyShared(layer(1), first)).toBe(first);
  source.keys.pos[0]!.t = 3;
  const second = copyShared(source, first);
  expect([first, second]).toEqual([layer(1), source]);
  expect([second.pos, second.keys.scale]).toEqual([first.pos, first.keys.scale]);
  expect(second.pos === first.pos && second.keys.scale === first.keys.scale).toBe(true);
  expect(second.keys.pos === (source.keys.pos as unknown)).toBe(false);
});

test.each<[now: unknown, before: unknown, same: boolean]>([
  [{ a: 1, b: undefined }, { a: 1 }, true],
  [{ a: 1 }, { a: 1, b: 0 }, false],
  [{ b: 1 }, { a: 1 }, false],
  [{ a: Number.NaN }, { a: Number.NaN }, true],
  [[1, undefined], [1, null], true],
  [[1], [1, 2], false],
  [[], {}, false],
  [{}, [], false],
  [{ a: null }, { a: {} }, false],
  [{ a: {} }, { a: null }, false],
  ["1", 1, false],
])("%j reads like %j: %s", (now, before, same) => {
  expect(equalsCopy(now, copyShared(before))).toBe(same);
});
