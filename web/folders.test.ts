/*
 * Reads the source files as text and checks with regular expressions how they depend on each
 * other: the order of folders, import cycles, the separation of plugin features and the use of
 * `App`. Most tests collect offenders in a list and expect it to be empty, so a failure names
 * them. Nothing is parsed, so the rules rely on code being written in the usual form.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join, posix } from "node:path";
import { expect, test } from "vitest";
import { FOLDERS } from "./folders";

const WEB = import.meta.dirname;
/**
 * The path must begin with a dot, so packages don't match. Names may span several lines. Only
 * `import type` or `export type` for the whole statement counts as a type import, not `type`
 * inside the braces.
 */
const IMPORT = /^(import|export)( type)?\b[^"';]*?(?:from )?"(\.[^"]+)"/gm;

interface Import {
  file: string;
  target: string;
  type: boolean;
}

/**
 * Targets are relative to this folder and keep the import's spelling, mostly without extension:
 * `../../core/app` in `exporters/video/run.ts` becomes `core/app`. Those outside begin with `..`.
 */
function importsOf(file: string): Import[] {
  const text = readFileSync(join(WEB, file), "utf8");
  return [...text.matchAll(IMPORT)].map(([, , type, path]) => ({
    file,
    target: posix.join(posix.dirname(file), path),
    type: Boolean(type),
  }));
}

const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: "utf8" })
    .map((name) => name.replaceAll("\\", "/"))
    .filter((name) => name.endsWith(".ts"));
const files = filesIn(WEB);
/** Tests may import features of later folders, to check that they work together. */
const imports = files.filter((name) => name.includes("/") && !/test/.test(name)).flatMap(importsOf);
/**
 * A folder that isn't listed gets -1, so its files fail the order test as soon as they import from
 * a listed one.
 */
const place = (path: string) => FOLDERS.indexOf(path.split("/")[0]);
const show = ({ file, target }: Import) => `${file} → ${target}`;

test("folders import only from earlier ones", () => {
  const wrong = imports.filter(({ file, target }) =>
    target.startsWith("..")
      ? !/^\.\.\/(main\/bridge-types|package\.json)/.test(target)
      : place(target) > place(file),
  );
  expect(wrong.map(show)).toEqual([]);
});

test("no files import each other in a ring, types included", () => {
  const all = [...files, ...filesIn(join(WEB, "../main")).map((name) => `../main/${name}`)];
  // Undefined for targets that are no TypeScript file, such as media. The loop below drops those
  // links.
  const fileOf = (path: string) => [path, `${path}.ts`, `${path}/index.ts`].find((one) => all.includes(one));
  let links = all.flatMap((file) => importsOf(file).map(({ target }) => [file, fileOf(target)] as const));
  // A file that imports none of the remaining files, or is imported by none of them, can't be part of an import
  // cycle.
  for (let before = 0; before !== links.length; ) {
    // One pass isn't enough: of a → b → c → d, the first removes both ends, and only the second
    // removes b → c. Cycles stay, together with paths that lead from one cycle to another.
    before = links.length;
    const importers = new Set(links.map(([from]) => from));
    const imported = new Set(links.map(([, to]) => to));
    links = links.filter(([from, to]) => to && importers.has(to) && imported.has(from));
  }
  expect(links.map((link) => link.join(" → "))).toEqual([]);
});

/**
 * Returns the feature that a file belongs to. The interface file beside a feature's folder counts too:
 * `plugins/shapes/masks-api` belongs to `shapes/masks`.
 */
const featureOf = (path: string) => /^plugins\/([^/]+\/[^/.]+?)(-api)?(\/|\.ts|$)/.exec(path)?.[1];

test("a feature's folder can be deleted: others take at most types, from the interface beside it", () => {
  // Targets with `*` are patterns that name no particular feature, so they are allowed.
  const wrong = imports.filter(({ file, target, type }) => {
    const feature = featureOf(target);
    return (
      feature && feature !== featureOf(file) && !target.includes("*") && !(type && target.endsWith("-api"))
    );
  });
  expect(wrong.map(show)).toEqual([]);
});

test("a feature that others ask has its interface beside its folder, where it stays without the folder", () => {
  const text = (file: string) => readFileSync(join(WEB, file), "utf8");
  const features = files.filter((file) => featureOf(file) && !/test/.test(file));
  const wrong = features.flatMap((file) => {
    // A name that is set in an interface file is where it belongs, so others may ask for it.
    if (file.endsWith("-api.ts")) return [];
    const names = text(file).matchAll(/^App\.(\w+) = /gm);
    return [...names].flatMap(([, name]) => {
      // Finds both `App.Name` and taking the name out of `App` with braces.
      const asks = new RegExp(`\\bApp\\.${name}\\b|\\{[^{}]*\\b${name}\\b[^{}]*\\} = App;`);
      const others = features.filter((one) => featureOf(one) !== featureOf(file) && asks.test(text(one)));
      return others.map((one) => `${one} → ${name}, ${file}`);
    });
  });
  expect(wrong).toEqual([]);
});

test("others may host compositions too: hostedComp tells, not the layer's type", () => {
  const asks = (file: string) => /\btype [!=]== "comp"/.test(readFileSync(join(WEB, file), "utf8"));
  expect(files.filter((file) => !/test/.test(file) && asks(file))).toEqual([]);
});

test("what others want to know of a feature's layer type they ask its definition or the feature", () => {
  const text = new Map(files.map((file) => [file, readFileSync(join(WEB, file), "utf8")]));
  const types = [...text].flatMap(([file, code]) =>
    featureOf(file) && !/test/.test(file)
      ? [...code.matchAll(/layerTypes\.add\(\{\s*id: "(\w+)"/g)].map(([, type]) => ({ file, type }))
      : [],
  );
  const wrong = types.flatMap(({ file: owner, type }) =>
    [...text]
      .filter(([file, code]) => !/test/.test(file) && new RegExp(`\\btype [!=]== "${type}"`).test(code))
      .filter(([file]) => featureOf(file) !== featureOf(owner))
      .map(([file]) => `${file}: ${type}`),
  );
  // The count makes the test fail if the pattern above no longer finds the definitions, instead of
  // passing with nothing checked.
  expect([types.length > 3, wrong]).toEqual([true, []]);
});

test("modules of earlier folders are imported; the application object is for later and optional ones", () => {
  const text = new Map(files.map((file) => [file, readFileSync(join(WEB, file), "utf8")]));
  // The back reference accepts only `App.X = X;`, where a module publishes its own export under
  // the same name.
  const owned = [...text].flatMap(([file, code]) =>
    file.endsWith("api.ts") && !file.startsWith("plugins/")
      ? [...code.matchAll(/^App\.(\w+) = \1;/gm)].map(([, name]) => ({ file, name }))
      : [],
  );
  const wrong = [...text].flatMap(([file, code]) =>
    /test/.test(file) || !file.includes("/")
      ? []
      : owned
          .filter(({ file: owner, name }) => place(owner) < place(file) && code.includes(`App.${name}.`))
          .map(({ name }) => `${file}: App.${name}`),
  );
  expect(wrong).toEqual([]);
});

test("a feature's interface lies beside its folder", () => {
  const inside = files.filter((file) => /^plugins\/[^/]+\/[^/]+\/api\.ts$/.test(file));
  expect(inside).toEqual([]);
});

test("only the document itself tells of its changes: a commit does, or History.announce", () => {
  const tells = (file: string) => readFileSync(join(WEB, file), "utf8").includes('emit("project:changed"');
  expect(files.filter((file) => !/test|^(core|model)\//.test(file) && tells(file))).toEqual([]);
});

test("modules of the house join by the lists, not by the doors for plugins from outside", () => {
  // Icons and brushes are exempt from the rule, and the filter below also exempts tests, `core`
  // and the sample plugin.
  const joins = (file: string) =>
    /\bApp\.register(?!Icon|Brush)[A-Z]\w+\(/.test(readFileSync(join(WEB, file), "utf8"));
  expect(files.filter((file) => !/test|^core\/|sample-plugin/.test(file) && joins(file))).toEqual([]);
});
