import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

const WEB = import.meta.dirname;
const DECLARED = /(?:^export const |^ +)(\w+)(?:: [^=\n]+)?(?: =|:) new OrderedList\b/gm;

const files = readdirSync(WEB, { recursive: true, encoding: "utf8" })
  .map((name) => name.replaceAll("\\", "/"))
  .filter((name) => name.endsWith(".ts") && !/test/.test(name));
/** Where each list that features join is made. */
const lists = files.flatMap((file) =>
  [...readFileSync(join(WEB, file), "utf8").matchAll(DECLARED)].map(([, name]) => ({ file, name })),
);

const quoted = (cell: string) => [...cell.matchAll(/`([^`]+)`/g)].map(([, text]) => text);

test("every list that ARCHITECTURE.md offers for joining lies where it says", () => {
  const text = readFileSync(join(WEB, "../ARCHITECTURE.md"), "utf8");
  const [, table] = /## I want to add …\n([^#]+)/.exec(text)!;
  const rows = table.split("\n").filter((line) => /^\|.*`/.test(line));
  const astray = rows.flatMap((row) => {
    const [, , names, places] = row.split("|");
    const fits = (file: string) =>
      places.includes("…") || quoted(places).some((place) => file.replace("plugins/", "").startsWith(place));
    return quoted(names).filter((name) => {
      const last = name.split(".").at(-1);
      return !lists.some((list) => list.name === last && fits(list.file));
    });
  });
  expect(rows.length).toBeGreaterThan(0);
  expect(astray).toEqual([]);
});
