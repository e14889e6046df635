import { execFileSync } from "node:child_process";
import { mkdtempSync, openAsBlob, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { crc32 } from "node:zlib";
import { afterAll, describe, expect, it } from "vitest";
import "./index";
import { Zip } from "./api";
import { repairByte } from "./changed-byte";

const MIB = 1024 * 1024;
const folder = mkdtempSync(join(tmpdir(), "zip-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const bytesOf = async (blob: Blob) => new Uint8Array(await blob.arrayBuffer());

/** Runs a Python script. Python's ZIP module checks the archives independently of the program's own reader. */
function python(script: string, ...args: string[]): string {
  return execFileSync("python3", ["-c", script, ...args], { encoding: "utf8" });
}

function hasPython(): boolean {
  try {
    return python("import zipfile; print(1)").trim() === "1";
  } catch {
    return false;
  }
}

/** Returns a fake file that claims to have this size. Reading its bytes fails the test. */
const giant = (size: number) =>
  ({
    size,
    slice: () => {
      throw new Error("read");
    },
  }) as unknown as Blob;

describe("checksums", () => {
  it("agrees with zlib, also when the bytes come in uneven pieces", () => {
    const bytes = Uint8Array.from({ length: 1003 }, (_, i) => (i * 197) ^ (i >> 3));
    const pieces = [0, 1, 8, 9, 500, 1003];
    const crc = pieces.slice(1).reduce((c, end, i) => Zip.crcUpdate(c, bytes.subarray(pieces[i], end)), 0);
    expect(crc).toBe(crc32(bytes));
  });
});

describe("writing an archive", () => {
  it("tells where each content lies and reads back what it wrote", async () => {
    const { blob, entries } = await Zip.build([
      { name: "project.json", text: '{"tên":"Phim"}' },
      { name: "ảnh/nền.png", blob: new Blob([new Uint8Array([1, 2, 3])]), text: "not this one" },
      { name: "rỗng" },
    ]);
    const archive = await Zip.read(blob);
    expect(archive.names).toEqual(["project.json", "ảnh/nền.png", "rỗng"]);
    for (const entry of entries) {
      expect(archive.entries.get(entry.name)).toMatchObject({ offset: entry.offset, size: entry.size });
    }
    expect(await archive.text("project.json")).toBe('{"tên":"Phim"}');
    expect(await archive.bytes("ảnh/nền.png")).toEqual(new Uint8Array([1, 2, 3]));
    expect(archive.blob("ảnh/nền.png", "image/png").type).toBe("image/png");
    expect(entries[2]).toMatchObject({ size: 0, crc: 0 });
  });

  it("reports progress by ranges of the whole", async () => {
    const seen: [number, string][] = [];
    const onProgress = (fraction: number, name: string) => seen.push([fraction, name]);
    await Zip.build([{ name: "a", bytes: new Uint8Array(10 * MIB) }, { name: "b" }], { onProgress });
    expect(seen).toEqual([
      [0.4, "a"],
      [0.8, "a"],
      [1, "a"],
    ]);
  });

  it("writes only the end record when there is nothing to write", async () => {
    const { blob } = await Zip.build([]);
    expect(blob.size).toBe(22);
    expect((await Zip.read(blob)).names).toEqual([]);
  });

  it.each([
    ["too many entries", Array(65_001).fill({ name: "x" }), "Quá nhiều mục trong gói (65001)"],
    [
      "a content past the limit",
      [{ name: "phim.mp4", blob: giant(4_294_966_272) }],
      'Tệp "phim.mp4" lớn hơn 4 GB, gói .svl không hỗ trợ',
    ],
  ])("refuses %s", async (_, items, message) => {
    await expect(Zip.build(items)).rejects.toThrow(message);
  });
});

// Starting another program can take long on a busy machine.
describe.skipIf(!hasPython())("archives and other tools", { timeout: 60_000 }, () => {
  it("are opened and tested without complaint", async () => {
    const path = join(folder, "ours.zip");
    const { blob } = await Zip.build([
      { name: "a.txt", text: "xin chào" },
      { name: "thư mục/đoạn.bin", bytes: new Uint8Array(5 * MIB).fill(7) },
    ]);
    writeFileSync(path, await bytesOf(blob));
    const script = `import sys, zipfile
z = zipfile.ZipFile(sys.argv[1])
assert z.testzip() is None
print(z.namelist(), z.read("a.txt").decode(), len(z.read("thư mục/đoạn.bin")))`;
    expect(python(script, path).trim()).toBe(`['a.txt', 'thư mục/đoạn.bin'] xin chào ${5 * MIB}`);
  });

  it("come from them too: extra fields, data descriptors, a comment; compressed entries are only listed", async () => {
    const path = join(folder, "theirs.zip");
    const script = `import sys, zipfile
class Stream:
    def __init__(self, f): self.f = f
    def write(self, b): return self.f.write(b)
    def flush(self): self.f.flush()
with open(sys.argv[1], "wb") as f:
    with zipfile.ZipFile(Stream(f), "w") as z:
        z.writestr("chữ.txt", "một")
        i = zipfile.ZipInfo("extra.txt"); i.extra = b"\\x99\\x99\\x04\\x00abcd"
        z.writestr(i, "hai")
        z.writestr("nén.txt", "ba" * 100, zipfile.ZIP_DEFLATED)
        z.comment = b"c" * 65535`;
    python(script, path);
    const archive = await Zip.read(await openAsBlob(path));
    expect(await archive.text("chữ.txt")).toBe("một");
    expect(await archive.text("extra.txt")).toBe("hai");
    expect(archive.has("nén.txt")).toBe(true);
    expect(() => archive.blob("nén.txt")).toThrow(
      'Mục "nén.txt" được nén — chỉ hỗ trợ gói .svl do ứng dụng này tạo',
    );
    expect(() => archive.text("không có")).toThrow("Gói thiếu mục: không có");
  });
});

describe("damaged archives", () => {
  it.each([
    ["too small", 21, "Tệp quá nhỏ, không phải gói .svl"],
    ["no directory and no entry", 22, "Không tìm thấy mục lục ZIP (tệp hỏng hoặc không phải .svl)"],
  ])("are refused: %s", async (_, size, message) => {
    await expect(Zip.read(new Blob([new Uint8Array(size)]))).rejects.toThrow(message);
  });

  const central = 2 * (30 + 1 + 3);
  it.each<[string, (bytes: Uint8Array, view: DataView) => Uint8Array | void, string]>([
    ["nothing", () => {}, "a b"],
    ["the end", (bytes) => bytes.subarray(0, central), "a b"],
    ["the end of the last entry", (bytes) => bytes.subarray(0, central - 1), "a"],
    ["the place of the directory", (b, view) => view.setUint32(b.length - 6, 0xffffffff, true), "a b"],
    ["a record of the directory", (bytes) => void bytes.fill(0, central, central + 4), "a b"],
    ["the header of an entry", (bytes) => void bytes.fill(0, 0, 4), "a b"],
  ])("give what is whole when damage has met %s", async (_, damage, names) => {
    const items = [
      { name: "a", text: "mot" },
      { name: "b", text: "hai" },
    ];
    const bytes = await bytesOf((await Zip.build(items)).blob);
    const rest = damage(bytes, new DataView(bytes.buffer)) ?? bytes;
    const archive = await Zip.read(new Blob([rest as Uint8Array<ArrayBuffer>]));
    expect(archive.names.join(" ")).toBe(names);
    expect(await archive.text(archive.names.at(-1)!)).toBe(names.endsWith("b") ? "hai" : "mot");
  });

  it("lose nothing but the content in which a byte has changed, and know which one that is", async () => {
    const texts = { "project.json": "phim", "media/m1.mp4": "hình", trống: "" };
    const items = Object.entries(texts).map(([name, text]) => ({ name, text }));
    const { blob, entries } = await Zip.build(items);
    const bytes = await bytesOf(blob);
    for (let at = 0; at < bytes.length; at++) {
      const changed = bytes.slice();
      changed[at]! ^= 0x11;
      const archive = await Zip.read(new Blob([changed]));
      for (const { name, offset, size } of entries) {
        const isHit = at >= offset && at < offset + size;
        expect([at, name, await archive.intact(name)]).toEqual([at, name, !isHit]);
        if (!isHit) expect(await archive.text(name)).toBe(texts[name as keyof typeof texts]);
      }
    }
  });
});

it("repairs a changed byte, and nothing else", () => {
  const text = '{"tên":"Phim","lớp":[1,2,3]}';
  const whole = new TextEncoder().encode(text);
  const repaired = (bytes: Uint8Array<ArrayBuffer>) => {
    const isRepaired = repairByte(bytes, crc32(bytes) ^ crc32(whole), () => true);
    return [isRepaired, new TextDecoder().decode(bytes)];
  };
  for (let at = 0; at < whole.length; at++) {
    const bytes = whole.slice();
    bytes[at]! ^= 1 + ((at * 37) % 255);
    expect(repaired(bytes)).toEqual([true, text]);
  }
  const other = new TextEncoder().encode(text.replace("Phim", "Ảnh"));
  expect(repaired(other)[0]).toBe(false);
});

it("opens an archive without reading its contents", async () => {
  const { blob } = await Zip.build([
    { name: "project.json", text: "{}" },
    { name: "phim.mp4", bytes: new Uint8Array(8 * MIB) },
  ]);
  let read = 0;
  const counted = {
    size: blob.size,
    slice(from: number, to: number) {
      read += Math.min(to, blob.size) - from;
      return blob.slice(from, to);
    },
  } as Blob;
  const archive = await Zip.read(counted);
  expect(await archive.text("project.json")).toBe("{}");
  expect(read).toBeLessThan(MIB);
});
