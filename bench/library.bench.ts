/*
 * Measures two jobs of the character library: marking a favourite among 300 characters, and
 * exporting 20 characters with large files. The characters are generated in memory and stored
 * through CharLib before the measured call. Both benchmarks share one stored library, so the
 * preparation remembers which count it holds and replaces the content when the other benchmark
 * needs its own.
 */
import "../web/core/util";
import "../web/ui";
import "../web/model";
import "../web/engine";
import "../web/shell";
import "../web/layers";
import "../web/plugins/characters/auto-rig";
import "../web/plugins/characters/library";
import { App } from "../web/core/app";
import { CharLib, type LibraryItem } from "../web/plugins/characters/library-api";
import type { Bench } from "./bench";

const MB = 1_048_576;
App.UI.toast = () => {};
App.UI.activatePanel = () => {};
// Resolves at once and drops the blob, so a caller gets its result without a file being saved.
App.util.download = async (_blob, name) => ({ via: "download", name });

const bytes = (size: number, seed: number) => {
  const all = new Uint8Array(size);
  for (let i = 0; i < size; i += 64) all[i] = i * seed;
  return new Blob([all]);
};

/** Returns a character of 18 drawn parts with a media file of `size` bytes. */
function character(n: number, size: number): LibraryItem {
  const png = `data:image/png;base64,${"A".repeat(40_000)}`;
  const layers = Array.from({ length: 18 }, (_, i) => {
    const layer = { id: `L${i}`, type: "drawing", name: `${i}`, start: 0, dur: 5, keys: {}, data: { png } };
    return layer as never;
  });
  const comp = { name: `${n}`, width: 1920, height: 1080, fps: 30, duration: 5, bg: "#000000" };
  return {
    id: `b${String(n).padStart(4, "0")}`,
    kind: "char",
    fav: n % 10 === 0,
    name: `Nhân vật ${n}`,
    category: "nguoi",
    skeleton: "real",
    rigged: true,
    parts: [],
    thumb: `data:image/png;base64,${"A".repeat(20_000)}`,
    created: n,
    updated: n,
    payload: { v: 1, kind: "comp", main: "C1", comps: { C1: { comp, layers } }, media: {} },
    blobs: { m1: bytes(size, n + 1) },
    appVersion: "",
  };
}

let currentContent = "";

/** Fills the library with `count` characters, once for all runs of a benchmark. */
const fill = (count: number, size: number) => async () => {
  // The remembered value holds the count but not the size. Two benchmarks with equal counts and
  // different sizes would therefore share one content; here the counts are 300 and 20.
  if (currentContent === `${count}`) return;
  for (const { id } of await CharLib.refresh()) await CharLib.remove(id);
  for (let n = 0; n < count; n++) await CharLib._put(character(n, size));
  await CharLib.refresh();
  currentContent = `${count}`;
};

export default [
  {
    name: "One of 300 drawn characters with files becomes a favourite, and the list is read again",
    goal: 500,
    prepare: fill(300, MB),
    // The id comes from n = 5, padded to four digits. Since 5 % 10 isn't 0, this character is
    // stored without the favourite mark.
    run: () => CharLib.setFav("b0005"),
  },
  {
    name: "A library of 20 characters with 60 MB of files is written to a file",
    prepare: fill(20, 3 * MB),
    run: () => CharLib.exportLib(),
  },
] satisfies Bench[];
