/*
 * Tests `Mp4Info` with real media files and with small files built from bytes. The import of
 * `./probe` matters for its side effect, because it puts the functions on the object that `./api`
 * exports. `parts` takes a real clip apart so that its boxes can be joined in another order, while
 * `soundFile`, `esds` and `decoder` build a movie box around one sample entry.
 */
import { readFileSync } from "node:fs";
import { describe, expect, it } from "vitest";
import "./probe";
import { Mp4Info } from "./api";
import { ascii, type Bytes, box, join, longBox, u32 } from "./test-kit";

const file = (name: string): Bytes => new Uint8Array(readFileSync(`tests/media/${name}`));

/** Returns the top-level boxes of a real file, by type. */
function parts(bytes: Bytes): Record<string, Bytes> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const found: Record<string, Bytes> = {};
  // Works for files whose top-level boxes have plain 32-bit sizes; a size of 0 would loop forever.
  // Of two boxes with the same type, the later one stays.
  for (let at = 0; at < bytes.length; at += view.getUint32(at)) {
    found[String.fromCharCode(...bytes.subarray(at + 4, at + 8))] = bytes.slice(at, at + view.getUint32(at));
  }
  return found;
}

/** Returns a file with one sound track. Its sample entry has this codec and these child boxes. */
function soundFile(codec: string, ...children: Bytes[]): Blob {
  // These 28 bytes follow the entry's 8-byte header, so the channel count 2 lies at offset 24 of
  // the entry and the rate at offset 32, where the probe reads them.
  const fields = [...Array(16).fill(0), 0, 2, 0, 16, 0, 0, 0, 0, ...u32(48000 * 65536)];
  const stsd = box("stsd", [0, 0, 0, 0, 0, 0, 0, 1], box(codec, fields, ...children));
  const hdlr = box("hdlr", Array(8).fill(0), ascii("soun"));
  return new Blob([box("moov", box("trak", box("mdia", hdlr, box("minf", box("stbl", stsd)))))]);
}

const esds = (...descriptors: number[]) => box("esds", [0, 0, 0, 0], descriptors);
/**
 * The length 13 covers the type and twelve zero bytes; `rest` can add a nested descriptor with tag
 * 5.
 */
const decoder = (type: number, ...rest: number[]) => [
  4,
  13 + rest.length,
  type,
  ...Array(12).fill(0),
  ...rest,
];

const clip = parts(file("clip.mp4"));
const tracks = [
  { kind: "video", codec: "avc1" },
  { kind: "audio", codec: "mp4a", aac: "mp4a.40.2" },
];

describe("finding the movie box", () => {
  const { ftyp, moov, mdat } = clip;
  it.each([
    ["first", [ftyp, moov, mdat]],
    ["last", [ftyp, mdat, moov]],
    ["after a box with a 64-bit size", [ftyp, longBox("mdat", mdat), moov]],
    ["running to the end of the file", [ftyp, join(u32(0), moov.subarray(4))]],
  ])("%s", async (_, order) => {
    const result = await Mp4Info.read(new Blob(order));
    expect(result).toMatchObject({ ok: true, tracks });
  });

  // The size 7 is smaller than a box header. The 4001 free boxes use up the limit just before the
  // movie box is reached.
  it.each([
    ["cut off inside the movie box", [ftyp, mdat, moov.slice(0, -10)]],
    ["behind a box that runs to the end", [ftyp, join(u32(0), ascii("mdat")), moov]],
    ["behind a box of impossible size", [ftyp, join(u32(7), ascii("free")), moov]],
    ["the 4002nd box", [join(...Array(4001).fill(box("free"))), moov]],
    ["of another format", [file("picture.png")]],
    ["empty", []],
  ])("not: %s", async (_, order) => {
    expect(await Mp4Info.read(new Blob(order))).toEqual({ ok: false, tracks: [] });
  });

  it("reads little of a long file whose movie box comes last", async () => {
    // The size 2 ** 32 is written as the halves 1 and 0. This media box exists as a header alone,
    // and `slice` below imitates the rest of the file.
    const media = 4 * 2 ** 30;
    const head = join(ftyp, u32(1), ascii("mdat"), u32(media / 2 ** 32), u32(media % 2 ** 32));
    const start = ftyp.length + media;
    let read = 0;
    const long = {
      size: start + moov.length,
      slice(from: number, to: number) {
        read += to - from;
        return new Blob([from < start ? head.slice(from, to) : moov.slice(from - start, to - start)]);
      },
    } as Blob;
    expect(await Mp4Info.read(long)).toMatchObject({ ok: true, tracks });
    // Three headers of 16 bytes make 48 bytes, plus the movie box itself.
    expect(read).toBeLessThan(moov.length + 100);
  });
});

it("tells the sound of a video and of one without any", async () => {
  expect(await Mp4Info.audioInfo(new Blob([file("clip.mp4")]))).toMatchObject({
    ok: true,
    audio: true,
    iosOk: true,
    codec: "mp4a.40.2",
  });
  expect(await Mp4Info.audioInfo(new Blob([file("silent.mp4")]))).toMatchObject({ ok: true, audio: false });
});

// The first configuration byte decides the ending: 0x12 >> 3 = 2 and 0x28 >> 3 = 5. The flags 0xe0
// announce all three optional fields. The unreadable descriptors end before their flags, so
// reading runs past the data and the codec stays "mp4a".
it.each([
  ["AAC-LC", soundFile("mp4a", esds(3, 25, 0, 1, 0, ...decoder(0x40, 5, 2, 0x12, 0x10))), "mp4a.40.2", true],
  [
    "HE-AAC behind optional fields and a long-form length",
    soundFile("mp4a", esds(3, 0x80, 0x80, 30, 0, 1, 0xe0, 9, 9, 1, 65, 8, 8, ...decoder(0x40, 5, 1, 0x28))),
    "mp4a.40.5",
    true,
  ],
  ["AAC of unknown type", soundFile("mp4a", esds(3, 20, 0, 1, 0, ...decoder(0x40))), "mp4a.40", false],
  ["MP3 inside MP4", soundFile("mp4a", esds(...decoder(0x6b))), "mp4a.6b", false],
  ["unreadable descriptors", soundFile("mp4a", esds(3, 3, 0)), "mp4a", false],
  ["no descriptors", soundFile("mp4a"), "mp4a", true],
  ["Opus", soundFile("Opus"), "Opus", false],
  ["lossless", soundFile("alac"), "alac", true],
])("knows whether phones play it: %s", async (_, blob, codec, iosOk) => {
  const info = await Mp4Info.audioInfo(blob);
  expect(info).toEqual({ ok: true, audio: true, iosOk, codec, channels: 2, rate: 48000 });
});
