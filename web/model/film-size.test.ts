import { expect, test } from "vitest";
import { filmSize } from "./film-size";

test.each([
  [[1921, 1081], undefined, [1921, 1081]],
  [[3840, 2160], 3840, [3840, 2160]],
  [[4032, 3024], 3840, [3540, 2656]],
  [[3024, 4032], 3840, [2656, 3540]],
  [[12000, 9000], 3840, [3540, 2656]],
  [[20000, 100], 3840, [3840, 20]],
])("a film of %j has the largest size of the same shape", ([width, height], longest, expected) => {
  expect(filmSize(width!, height!, longest)).toEqual(expected);
});
