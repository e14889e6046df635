import { expect, test } from "vitest";
import { type Choice, followPictures } from "./places";

/** Selects the pictures r, a and o in turn, changes the pictures step by step, and returns what is selected then. */
function selectedAfter(...steps: string[]): string {
  const choices: Choice[] = [0, 1, 2].map((v) => ({ v }));
  let [before, places] = [[..."rao"], [..."rao"]];
  for (const step of steps) {
    places = followPictures(choices, before, [...step], places);
    before = [...step];
  }
  return choices.map(({ v }) => before[Number(v)]).join("");
}

test.each([
  ["pictures that were moved", ["ora"], "rao"],
  ["a new one that was put above the old one, which was deleted then", ["raoA", "raAo", "rAo"], "rAo"],
  ["a new one that was put below the old one", ["raoA", "rAao", "rAo"], "rAo"],
  ["a new one, after the old one was deleted", ["ro", "roA", "rAo"], "rAo"],
  ["a new one for the last and for the first", ["ra", "raO", "aO", "RaO"], "RaO"],
  ["new ones for all of them", ["r", "", "R", "RA", "RAO"], "RAO"],
  ["the one before a deleted one that nothing replaces", ["ro", "roi", "roxi"], "rro"],
  ["the old one again, wherever it is pasted", ["ro", "roa"], "rao"],
])("keyframes select %s", (_, steps, selected) => {
  expect(selectedAfter(...steps)).toBe(selected);
});
