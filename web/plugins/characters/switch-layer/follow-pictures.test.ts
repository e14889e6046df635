import { expect, test } from "vitest";
import "../../../model/project";
import { type Choice, followPictures } from "./follow-pictures";

/**
 * Selects the pictures r, a, o and e in turn, changes the pictures step by step, and returns what is selected
 * then. A step "+A" selects the picture A once more. A step "A=o" gives it the name "o".
 */
function selectedAfter(steps: string, nameOf = (letter: string) => letter): string {
  const letters = [...new Set(`raoe${steps}`)];
  const names = new Map(letters.map((letter) => [letter, nameOf(letter)]));
  const picturesIn = (step: string) =>
    [...step].map((letter) => ({ id: `L${letters.indexOf(letter)}`, name: names.get(letter)! }));
  const choices: Choice[] = [0, 1, 2, 3].map((v) => ({ v }));
  let [present, before, known] = ["raoe", picturesIn("raoe"), picturesIn("raoe")];
  for (const step of steps.split(" ")) {
    if (step.startsWith("+")) {
      choices.push({ v: present.indexOf(step[1]!) });
      continue;
    }
    if (step[1] === "=") names.set(step[0]!, step[2]!);
    else present = step;
    known = followPictures(choices, before, picturesIn(present), known);
    before = picturesIn(present);
  }
  return choices.map(({ v }) => present[Number(v)]).join("");
}

test.each([
  ["others when the pictures were put in another order", "eoar", "eoar"],
  ["the same after they were put back, with a new one between them", "raoeA rAaoe aAroe rAaoe", "raoe"],
  ["the same wherever a new one is put", "raoeA rAaoe Araoe", "raoe"],
  ["a new one that was put above the old one, which was deleted then", "raoeA raAoe rAoe", "rAoe"],
  ["a new one that was put below the old one", "raoeA rAaoe rAoe", "rAoe"],
  ["a new one that came after the old one was deleted", "roe roeA rAoe", "rAoe"],
  ["a new one that passed the place of another deleted one", "ae aeN aNe Nae", "Naae"],
  ["new ones for all of them", "r  R RA RAO RAOE", "RAOE"],
  ["new ones for all of them, which came together", "r  RAOE", "RAOE"],
  ["new ones for all of them, which came first", "raoeRAOE RAOE", "RAOE"],
  ["new ones that were put above the old ones, which were deleted then", "rRaAoe rRAoe RAoe", "RAoe"],
  ["a new one above the old one, although an unused one lies below it", "rNaoe rNaAoe rNAoe", "rAoe"],
  [
    "new ones on top of the old ones, which were deleted from the top",
    "raoeRAOE raoRAOE raRAOE rRAOE RAOE",
    "RAOE",
  ],
  [
    "new ones in their order, which were put above the lowest old one",
    "rRAOEaoe RAOEaoe RAOEoe RAOEe",
    "RAOe",
  ],
  [
    "new ones in their order, which were put above another old one",
    "raRAOEoe aRAOEoe RAOEoe RAOEe RAOE",
    "RAOE",
  ],
  ["new ones for all but the topmost one", "raoeE raoE raoOE raOE raAOE rAOE", "rAOO"],
  ["new ones for all, drawn from the top down", "raoeE raoE raoOE raOE raAOE rAOE rRAOE RAOE", "RAOE"],
  ["the one before a deleted one that nothing replaces", "roe roie xroie", "rroe"],
  ["the one before a deleted one although a new one is added on top", "rao raoN", "raoo"],
  [
    "the one before a deleted one although new ones were added on top, one of which is selected",
    "raoeNM +M raoNM",
    "raooM",
  ],
  ["the one before the topmost one, although a new one was added on top for later", "raoeN raoN", "raoo"],
  ["a new one below an unused one, which lies on top", "raoeM raoeNM raoNM +M raoNMX", "raoNM"],
  [
    "the one on top instead of the topmost old one when no old one is left",
    "raoN rRaoN RaoN RaAoN RAoN RAoeN RAoN RAN",
    "RAAN",
  ],
  ["a better new one each time, if the first is replaced too", "raAoe rAoe rABoe rBoe rBCoe rCoe", "rCoe"],
  ["the one before a deleted one if another lies between that and a new one", "raNoe raNe", "raNe"],
  ["the one before a deleted one if new ones lie further away", "NraMoe NrMoe NrMe NMe", "NMMe"],
  ["new ones in their order, which were put below the old ones", "raoeNM rNMaoe rNMae rNMe", "rNMe"],
  ["the next one if the first was deleted", "aoe", "aaoe"],
  ["the old one again, wherever it is pasted", "roe roea", "raoe"],
  ["the old one again, also after further changes", "roe roea roeaN roeaNM", "raoe"],
  ["the old one again, although another has replaced it", "roe rAoe arAoe", "raoe"],
  ["the old one again, although another has replaced it for long", "roe rAoe rAoeN arAoeN", "raoe"],
  ["the one that has replaced the old one, after it was cut and pasted", "roe rAoe roe roeA", "rAoe"],
  ["a new one still when another new one comes", "roe rAoe rAoeN rNAoe", "rAoe"],
  ["a new one still when it is moved later", "roe rAoe rAoeN roAeN", "rAoe"],
  ["a new one still when it was also selected itself", "roe rAoe +A rAoeN rNAoe", "rAoeA"],
  ["others when a new one that was selected is moved", "raoeN +N Nraoe", "Nraoe"],
])("keyframes select %s", (_, steps, selected) => {
  expect(selectedAfter(steps)).toBe(selected);
});

test.each([
  ["new ones with the same names that replaced the old ones in turn", "rao raoE raE raEO raOE", "raOE"],
  ["the old one again, and the new one for another that was deleted", "rao ra rao raoE", "raoE"],
  ["one with the old name, although another had taken its place", "raNoe rNoe rNoeA", "rAoe"],
  ["one that gets the old name later", "raNoe rNoe rNoeM M=a", "rMoe"],
  [
    "one with the old name if the one that had taken its place was deleted before",
    "raNoe rNoe roe roeA",
    "rAoe",
  ],
  ["a new one with the name of the old one still when another comes beside it", "roe rAoe rANoe", "rAoe"],
  ["the new one before a deleted one, whichever was deleted first", "rao ra raO", "raOO"],
  ["a new one with the same name, wherever it is put", "roe roeAN rAoeN roeAN", "rAoe"],
  [
    "a copy instead of its original, although there is a copy of another one beside it, too",
    "raAoOe raAOe",
    "raOe",
  ],
  ["the original again if it is pasted", "raAoe rAoe rAoea", "raoe"],
  ["the original again if it is pasted after its replacement was deleted", "roe rBoe roe roea", "raoe"],
  [
    "the one before a deleted one although a new one has the name of its replacement",
    "roe rBoe roe roeb",
    "rroe",
  ],
  [
    "the one before a deleted one after all were drawn again",
    "aoeR RaoeA RAoeO RAOeE RAOE RAOEN RAEN",
    "RAAE",
  ],
  ["the same if a new one comes only then", "aoeR RaoeA RAoeO RAOeE RAOE RAE RAEN RAENM", "RAAE"],
  ["the same for the topmost one", "aoeR RaoeA RAoeO RAOeE RAOE RAOEN RAON", "RAOO"],
  ["the same if a new one lies at the bottom", "aoeR RaoeA RAoeO RAOeE RAOE NRAOE NRAE", "RAAE"],
  [
    "the one on top instead of one that was deleted before the others were drawn again",
    "rao raoN RaoN RAoN RAON",
    "RAON",
  ],
  [
    "the one before a deleted one after all were copied, and the originals deleted",
    "raoeRAOE RAOE RAE RAEN",
    "RAAE",
  ],
  [
    "the new one with its name although it is moved to the place of another deleted one",
    "ro roE rEo",
    "rroE",
  ],
])("keyframes select %s", (_, steps, selected) => {
  expect(selectedAfter(steps, (id) => id.toLowerCase())).toBe(selected);
});

test.each([
  ["neighbours", "rMMoe", "rMoe", "rMMoe"],
  ["one that was never selected", "raMMe", "raMe", "raMMe"],
  ["distant pictures, of which the upper one stays", "rMoM", "roM", "rMoM"],
  ["distant pictures, of which the lower one stays", "rMoM", "rMo", "rMoM"],
])("keyframes select the picture into which others were merged: %s", (_, before, now, selected) => {
  const picturesIn = (letters: string) => [...letters].map((letter) => ({ id: letter, name: letter }));
  const layersIn = (letters: string) => picturesIn(letters).map((one) => ({ ...one, strokes: [1, 2, 3] }));
  const choices: Choice[] = [...before].map((_letter, v) => ({ v }));
  const known = followPictures(choices, picturesIn(before), layersIn(now), picturesIn(before));
  expect(choices.map(({ v }) => now[Number(v)]).join("")).toBe(selected);
  expect(known).toEqual(picturesIn(now));
});
