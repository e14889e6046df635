/*
 * Builds small MP4 films byte by byte, has `mov.build` join generated sound to them, and parses
 * the result again. `film` and `sound` make the two inputs. `read` takes the built file and gives
 * the tests its top boxes, its tracks and the positions of their tables. The tests then compare
 * raw numbers at fixed offsets, so the layouts written by the helpers and the offsets read by the
 * tests must agree.
 */
import { describe, expect, it } from "vitest";
import { boxes, child } from "../../engine/mp4/boxes";
import { ascii, type Bytes, box, join, u32 } from "../../engine/mp4/test-kit";
import type { SoundPieces } from "./api";
import { mov } from "./mov";

const PICTURES = [11, 22, 33, 44];
const zeros = (n: number): number[] => Array(n).fill(0);

/**
 * The zeros at the start make `tkhd` a version 0 box, so its track id lies 12 bytes into the body.
 * The handler type lies 8 bytes into `hdlr`. `keptParts` reads both places.
 */
const track = (id: number, kind: string, table: Bytes) =>
  box(
    "trak",
    box("tkhd", zeros(12), u32(id), zeros(68)),
    box("mdia", box("hdlr", zeros(8), ascii(kind), zeros(13)), box("minf", box("stbl", table))),
  );
const stco = (offset: number) => box("stco", u32(0), u32(1), u32(offset));
/**
 * The position has 64 bits here. Its upper half is written as 0, so the tests find the lower half
 * 12 bytes into the body, not 8.
 */
const co64 = (offset: number) => box("co64", u32(0), u32(1), u32(0), u32(offset));

/** Returns a film of 5 s whose time unit is 1/1000 s. Both picture tracks point to the same data. */
function film(indexFirst: boolean): Blob {
  const type = box("ftyp", ascii("isomiso2"));
  const data = box("mdat", PICTURES);
  // With the index in front, the position of the data depends on the size of the index. All fields
  // have a fixed width, so `index(0)` can be built just to measure it.
  const index = (at: number) => {
    const header = box("mvhd", zeros(12), u32(1000), u32(5000), zeros(76), u32(9));
    return box(
      "moov",
      header,
      track(1, "vide", stco(at)),
      track(2, "soun", stco(at)),
      track(3, "vide", co64(at)),
    );
  };
  // The 8 bytes are the header of `mdat`: the tables point to its content, not to the box.
  const before = type.length + 8;
  const parts = indexFirst ? [type, index(before + index(0).length), data] : [type, data, index(before)];
  return new Blob([join(...parts)]);
}

/** Returns a sound in two pieces. */
const sound = (length: number, value: (channel: number, i: number) => number = () => 0): SoundPieces => ({
  rate: 48_000,
  length,
  async *pieces() {
    const middle = length >> 1;
    for (const [from, to] of [
      [0, middle],
      [middle, length],
    ]) {
      const samples = (channel: number) =>
        Float32Array.from({ length: to - from }, (_, i) => value(channel, from + i));
      yield [samples(0), samples(1)];
    }
  },
});

async function read(file: Blob) {
  const view = new DataView(await file.arrayBuffer());
  const top = boxes(view, 0, view.byteLength);
  // `mov.build` writes `ftyp` first and the index directly after it, wherever the index was in the
  // input.
  const moov = top[1];
  const tracks = boxes(view, moov.body, moov.end).filter(({ type }) => type === "trak");
  const table = (i: number, type: string) => child(view, tracks[i], "mdia", "minf", "stbl", type)!.body;
  return { view, top, moov, tracks, table };
}

describe.each([true, false])("a film with its index in front: %s", (indexFirst) => {
  it("gets uncompressed sound in place of its own, and its pictures are found where they lie now", async () => {
    const { view, top, moov, tracks, table } = await read(
      await mov.build(film(indexFirst), sound(504_000), { replace: true }),
    );
    expect(top.map(({ type }) => type)).toEqual(["ftyp", "moov", "mdat", "mdat"]);
    expect(tracks).toHaveLength(3);
    // The old sound track was the second one. Without it, the track with 64-bit positions moves up
    // to index 1.
    expect([view.getUint32(table(0, "stco") + 8), view.getUint32(table(1, "co64") + 12)]).toEqual([
      top[2].body,
      top[2].body,
    ]);
    expect([...new Uint8Array(view.buffer, top[2].body, 4)]).toEqual(PICTURES);
    // 10.5 s of sound are stored as ten chunks of one second and a shorter one.
    const runs = Array.from({ length: 7 }, (_, i) => view.getUint32(table(2, "stsc") + 4 + i * 4));
    // After the number of entries, each entry holds the first chunk, the frames per chunk and a
    // description number. Chunks 1 to 10 have 48,000 frames, and chunk 11 has the other 24,000.
    expect(runs).toEqual([2, 1, 48_000, 1, 11, 24_000, 1]);
    const chunks = table(2, "stco");
    expect([4, 8, 12].map((at) => view.getUint32(chunks + at))).toEqual([
      11,
      top[3].body,
      top[3].body + 192_000,
    ]);
    expect(top[3].end - top[3].body).toBe(504_000 * 4);
    const header = child(view, moov, "mvhd")!.body;
    // The duration grows from 5000 to 10,500 units, because the sound outlasts the pictures.
    // Tracks 1 and 3 are kept, so the new track gets id 4 and the next free id becomes 5 instead
    // of 9.
    expect([view.getUint32(header + 16), view.getUint32(header + 96)]).toEqual([10_500, 5]);
  });
});

it("clips what is too loud", async () => {
  // The values alternate between the channels: 1.5 and -1 form the first frame, 0.5 and NaN the
  // second.
  const values = [1.5, -1, 0.5, Number.NaN];
  const { view, top } = await read(
    await mov.build(
      film(true),
      sound(2, (channel, i) => values[i * 2 + channel]),
    ),
  );
  const samples = [0, 2, 4, 6].map((at) => view.getInt16(top[3].body + at, true));
  expect(samples).toEqual([32_767, -32_768, 16_383, 0]);
});

it("refuses what is no film, and what would grow too large", async () => {
  await expect(mov.build(new Blob([box("mdat", PICTURES)]), null)).rejects.toThrow("MP4 không có moov");
  // 2^30 frames of 4 bytes are 2^32 bytes, one more than the limit even without the film. The size
  // is checked before any piece is read, so no such sound has to exist.
  const hours = { ...sound(0), length: 2 ** 30 };
  await expect(mov.build(film(true), hours)).rejects.toThrow("Tệp quá lớn cho tiếng PCM (> 4 GB)");
});
