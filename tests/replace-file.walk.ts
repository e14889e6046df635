import { readFileSync } from "node:fs";
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Readable } from "node:stream";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SvlNative } from "../main/bridge-types";
import { Writer } from "../main/writer";
import type { SaveTargetApi } from "../web/shell/files/api";
import { writing } from "../web/shell/files/write";

const MIB = 1_048_576;
const nativeWrite: SaveTargetApi["nativeWrite"] = writing.nativeWrite;
let folder: string;
let path: string;

/**
 * Lets the page's function `nativeWrite` call the host's class `Writer` directly. In the real program, a browser
 * window lies between the two.
 */
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "kivrel-"));
  path = join(folder, "phim.kivrel");
  const writer = new Writer();
  const write: SvlNative["writeFile"] = async (to, bytes, options = {}) => {
    const content = (bytes as Blob).stream() as unknown as AsyncIterable<Uint8Array>;
    await writer.write(to, Readable.from(content), options);
    return true;
  };
  vi.stubGlobal("svlNative", { writeFile: write });
});
afterEach(async () => {
  vi.unstubAllGlobals();
  await rm(folder, { recursive: true });
});

test("a file is replaced only by a whole new one", async () => {
  await writeFile(path, "bản cũ");
  const old: string[] = [];
  const text = "phim ".repeat(4 * MIB);
  await nativeWrite(path, new Blob([text]), (fraction) => {
    if (fraction < 1) old.push(readFileSync(path, "utf8"));
  });
  expect(old).toEqual(["bản cũ"]);
  expect((await readFile(path, "utf8")) === text).toBe(true);
  expect(await readdir(folder)).toEqual(["phim.kivrel"]);
});

test("a source that breaks off half way leaves the old file whole and nothing beside it", async () => {
  await writeFile(path, "bản cũ");
  const gone = async () => {
    throw new DOMException("Tệp nguồn đã mất", "NotReadableError");
  };
  const broken = {
    slice: () => ({ arrayBuffer: gone }),
    async *stream() {
      yield await gone();
    },
  };
  const slice = (from: number) => (from ? broken : new Blob(["a"]));
  const source = { size: 20 * MIB, slice } as unknown as Blob;
  await expect(nativeWrite(path, source)).rejects.toThrow("Tệp nguồn đã mất");
  expect(await readFile(path, "utf8")).toBe("bản cũ");
  expect(await readdir(folder)).toEqual(["phim.kivrel"]);
});
