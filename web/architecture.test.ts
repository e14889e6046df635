import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

const WEB = import.meta.dirname;
const DECLARED = /(?:^export const |^ +)(\w+)(?:: [^=\n]+)?(?: =|:) new OrderedList\b/gm;

const files = readdirSync(WEB, { recursive: true, encoding: "utf8" })
  .map((name) => name.replaceAll("\\", "/"))
  .filter((name) => name.endsWith(".ts") && !/test/.test(name));
/** All extension lists that features can join, with the file that declares each. */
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

/**
 * Collections of pictures that aren't caches: their pictures can't be recreated, or are few and small. The value says
 * what the collection holds.
 */
const OTHER_COLLECTIONS: Record<string, string> = {
  "engine/decode/copying.ts": "empty memory for the next pictures",
  "engine/decode/film-pictures.ts": "pictures that were requested",
  "engine/decode/sound-decoder.ts": "sound that was decoded a moment ago",
  "engine/previews/passage.ts": "pictures that were requested",
  "engine/renderer/canvases.ts": "empty canvases",
  "exporters/video/pictures.ts": "pictures on their way into a film",
  "plugins/effects/whiteboard/hands/pictures.ts": "elements of media",
  "plugins/paint/brush-panel/grid.ts": "samples of brushes",
  "plugins/sound/volume/bar-wave.ts": "the waveform on one bar",
  "tools/brush/engine/sheet.ts": "the stroke being painted",
  "tools/brush/engine/tip-image.ts": "tips of brushes",
  "tools/brush/engine/tips.ts": "tips of brushes",
};

const PICTURE =
  /\b(ImageBitmap|Bitmap|HTMLCanvasElement|OffscreenCanvas|CanvasRenderingContext2D|Ctx|Pen|ImageData|WebGLTexture|VideoFrame|HTMLImageElement|ArrayBuffer)\b/;
const SHAPE = /^(?:export )?(?:interface|type) (\w+)[^{=]*(?:\{\n([\s\S]*?)^\}|= ([^;]*);)/gm;
/** Matches maps, sets and lists that belong to modules and objects. Local ones inside functions don't match. */
const COLLECTION =
  /^(?:(?:export )?(?:const|let) | {2}(?:private |readonly |static )*#?)\w+(?:: (?!.*=>)([^=\n]*\[\]))? = (?:new (?:Map|Set)<(.+)>\(|\[\])/gm;

/**
 * Returns whether values of a type hold pictures, directly or in members whose types are declared in the same file.
 */
function holdsPictures(type: string, shapes: ReadonlyMap<string, string>): boolean {
  if (PICTURE.test(type)) return true;
  const named = [...shapes.keys()].filter((name) => new RegExp(`\\b${name}\\b`).test(type));
  const others = new Map([...shapes].filter(([name]) => !named.includes(name)));
  return named.some((name) => holdsPictures(shapes.get(name)!, others));
}

function hasCollectionOfPictures(text: string): boolean {
  const shapes = new Map([...text.matchAll(SHAPE)].map(([, name, body, alias]) => [name!, body ?? alias!]));
  return [...text.matchAll(COLLECTION)].some(([, list, inner]) => holdsPictures(list ?? inner ?? "", shapes));
}

test("pictures that can be made anew are kept in a MemoryCache, which all share", () => {
  const found = files.filter((file) => {
    const text = readFileSync(join(WEB, file), "utf8");
    return !text.includes("new MemoryCache") && hasCollectionOfPictures(text);
  });
  expect(found.sort()).toEqual(Object.keys(OTHER_COLLECTIONS));
});
