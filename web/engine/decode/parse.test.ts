/*
 * Builds small movie boxes from numbers and checks what `parse` makes of them: places, times and
 * key frames of the samples, or an error for tracks that can't be decoded. `movie` supplies valid
 * default boxes, and a `Shape` replaces just those that a test is about. The remaining tests cover
 * codec names, how `movieOf` finds the movie box, and two real files.
 */
import { readFileSync } from "node:fs";
import { describe, expect, it, vi } from "vitest";
import { ascii, box, join, longBox, type Part, u32 } from "../mp4/test-kit";
import { h264Codec, h265Codec } from "./codecs";

// `movie.ts` needs the media library only for `fileAt`, which isn't called here, so an empty list
// is enough.
vi.mock("../media/api", () => ({ Media: { list: () => [] } }));
const { movieOf, parse } = await import("./movie");

const table = (type: string, version: number, ...numbers: number[]) =>
  box(type, [version, 0, 0, 0], ...numbers.map(u32));
/**
 * 65536 is 1 in 16.16 fixed point. `parse` accepts pictures only if entries 0, 1, 3 and 4 are as
 * here.
 */
const identity = [65536, 0, 0, 0, 65536, 0, 0, 0, 0x40000000];
const avc = box("avc1", Array(78).fill(0), box("avcC", [1, 0x64, 0, 0x28]));

/** Five samples of sizes 10 to 14 in three chunks, at 1000 units a second. */
const tables = {
  stts: table("stts", 0, 2, 3, 100, 1, 50),
  stsz: table("stsz", 0, 0, 5, 10, 11, 12, 13, 14),
  stsc: table("stsc", 0, 2, 1, 2, 1, 3, 1, 1),
  stco: table("stco", 0, 3, 1000, 2000, 3000),
};

interface Shape {
  matrix?: number[];
  entry?: Part;
  edits?: Part;
  /**
   * Replaces the default sample table with the same key, or adds one. `[]` leaves the box out.
   */
  more?: Record<string, Part>;
}

/**
 * The movie counts 500 units a second but the track 1000, so confusing the two scales would show
 * in the edit list tests.
 */
function movie({ matrix = identity, entry = avc, edits = [], more = {} }: Shape = {}) {
  const stsd = box("stsd", u32(0), u32(1), entry);
  return join(
    table("mvhd", 0, 0, 0, 500, 0),
    box("free"),
    box(
      "trak",
      table("tkhd", 0, ...Array(9).fill(0), ...matrix),
      edits,
      box(
        "mdia",
        table("mdhd", 0, 0, 0, 1000, 0),
        box("hdlr", u32(0), u32(0), ascii("vide")),
        box("minf", longBox("stbl", stsd, ...Object.values({ ...tables, ...more }))),
      ),
    ),
  );
}

function samples(shape?: Shape) {
  const track = parse(movie(shape));
  if ("err" in track) throw new Error(track.err);
  return track.samples;
}
const ms = (shape?: Shape) => samples(shape).map(({ pts }) => pts / 1000);

describe("sample tables", () => {
  it("give places, lengths and times; samples beyond the time table keep the last time", () => {
    const found = samples();
    expect(found.map(({ off, size }) => [off, size])).toEqual([
      [1000, 10],
      [1010, 11],
      [2000, 12],
      [2012, 13],
      [3000, 14],
    ]);
    // The time table covers only four samples: 3 × 100 and 1 × 50 units. The fifth starts where
    // they end, at 350 ms, and lasts 1 µs.
    expect(found.map(({ pts, us }) => [pts, us])).toEqual([
      [0, 100000],
      [100000, 100000],
      [200000, 100000],
      [300000, 50000],
      [350000, 1],
    ]);
  });

  it("tell the key frames, all of them without a table of keys", () => {
    const keys = (shape?: Shape) => samples(shape).flatMap(({ key }, i) => (key ? [i] : []));
    expect(keys()).toEqual([0, 1, 2, 3, 4]);
    // The table counts samples from 1, so 1 and 4 become 0 and 3. There is no sample 99, and the
    // entry has no effect.
    expect(keys({ more: { stss: table("stss", 0, 3, 1, 4, 99) } })).toEqual([0, 3]);
  });

  it("hold places beyond 4 GB", () => {
    // Each place consists of two 32-bit halves, the high one first: 2, 0 means 2 × 2^32 = 2^33.
    const far = samples({ more: { stco: table("co64", 0, 3, 0, 1000, 2, 0, 2, 500) } });
    expect(far.map(({ off }) => off)).toEqual([1000, 1010, 2 ** 33, 2 ** 33 + 12, 2 ** 33 + 500]);
  });

  // In the edit lists, -1 marks an empty stretch: 250 movie units are 500 ms. The track then plays
  // from its unit 100, so the first sample moves to 0 + 500 - 100 = 400 ms.
  it.each([
    ["unsigned shifts", { more: { ctts: table("ctts", 0, 2, 1, 200, 4, 0) } }, [200, 100, 200, 300, 350]],
    ["signed shifts", { more: { ctts: table("ctts", 1, 1, 5, -50) } }, [-50, 50, 150, 250, 300]],
    [
      "a late start and a cut beginning",
      { edits: box("edts", table("elst", 0, 2, 250, -1, 65536, 9, 100, 65536)) },
      [400, 500, 600, 700, 750],
    ],
    [
      "the same in 64 bits",
      { edits: box("edts", table("elst", 1, 2, 0, 250, -1, -1, 65536, 0, 9, 0, 100, 65536)) },
      [400, 500, 600, 700, 750],
    ],
  ])("%s", (_, shape, times) => expect(ms(shape)).toEqual(times));

  it("that are damaged end early instead of filling the memory", () => {
    const huge = 0xffffffff;
    expect(
      samples({ more: { stsz: table("stsz", 0, 1, huge), stsc: table("stsc", 0, 1, 1, huge, 1) } }),
    ).toEqual([]);
    expect(samples({ more: { stsz: table("stsz", 0, 0, huge, 10, 11) } })).toHaveLength(2);
    // The table claims far more entries than the one it has. `dts` stays in track units, unlike
    // `pts`.
    expect(samples({ more: { stts: table("stts", 0, huge, 1, 100) } }).map(({ dts }) => dts)).toEqual([
      0, 100, 100, 100, 100,
    ]);
  });
});

// `toEqual` also checks that `none` is absent: it is set only when no usable track of the kind was
// found.
it.each([
  ["turned pictures", { matrix: [0, 65536, 0, -65536, 0, 0, 0, 0, 0x40000000] }, "xoay"],
  ["scaled pictures", { matrix: [131072, 0, 0, 0, 65536, 0, 0, 0, 0x40000000] }, "xoay"],
  ["another coding", { entry: box("apch", Array(78).fill(0)) }, "codec apch"],
  ["a missing table", { more: { stsc: [] } }, "bảng mẫu"],
])("%s cannot be decoded here", (_, shape, err) => expect(parse(movie(shape))).toEqual({ err }));

it("codecs are named as browsers know them", () => {
  expect(h264Codec(new Uint8Array([1, 0x64, 0, 0x28]))).toBe("avc1.640028");
  const main = [1, 1, 0x60, 0, 0, 0, 0x90, 0, 0, 0, 0, 0, 93];
  expect(h265Codec(new Uint8Array(main))).toBe("hvc1.1.6.L93.90");
  // The second byte holds three values: the top bits 01 give the A, the next bit the H, and the
  // low five bits the 2. Zero bytes at the end of the constraints are dropped, but the one between
  // B0 and 3 stays.
  const high = [1, 0b01100010, 0x20, 0, 0, 0, 0xb0, 0, 3, 0, 0, 0, 120];
  expect(h265Codec(new Uint8Array(high))).toBe("hvc1.A2.4.H120.B0.0.3");
});

describe("finding the movie", () => {
  const [ftyp, moov, mdat] = [
    box("ftyp", ascii("isom")),
    box("moov", [1, 2, 3]),
    box("mdat", Array(99).fill(7)),
  ];
  // A `moof` box leads to null even if a movie box came before it.
  it.each([
    ["first", [ftyp, moov, mdat], [1, 2, 3]],
    ["last", [ftyp, longBox("mdat", mdat), moov], [1, 2, 3]],
    ["of a file in fragments", [ftyp, moov, box("moof"), mdat], null],
    ["of another file", [ascii("not a film at all")], null],
  ])("%s", async (_, parts, body) => {
    const found = await movieOf(new Blob([join(...parts)]));
    expect(found && [...found]).toEqual(body);
  });

  it("reads the tracks of a real file", async () => {
    const found = parse((await movieOf(new Blob([readFileSync("tests/media/clip.mp4")])))!, "soun");
    expect(found).toMatchObject({ codec: "mp4a.40.2", channels: 2, timescale: 48000 });
    const silent = await movieOf(new Blob([readFileSync("tests/media/silent.mp4")]));
    expect(parse(silent!, "soun")).toEqual({ err: "không có rãnh tiếng", none: true });
  });
});
