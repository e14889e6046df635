/*
 * Compares the quick way of copying a sound with an independent reader, mediabunny. The input is a
 * real song or is built from minimal frames, partly with tags or damage added. `indexQuickly` and
 * `copyExcerpt` turn it into Matroska copies, and `packetsOf` reads original and copy alike, so
 * that their packets can be compared one by one. Other tests expect null for files that the quick
 * way must refuse, and look at the bytes of a single cluster.
 */
import { readFile } from "node:fs/promises";
import { ADTS, BlobSource, EncodedPacketSink, Input, MATROSKA, MP3 } from "mediabunny";
import { expect, test, vi } from "vitest";
import { Clusters } from "./clusters";
import type { SoundFormat } from "./frames";
import { copyExcerpt, indexQuickly } from "./quick";

/** Reads all packets of a sound with a reader that knows nothing of the quick way. */
async function packetsOf(file: Blob) {
  // MP3 and ADTS are the formats of the originals, Matroska that of the copies.
  const input = new Input({ source: new BlobSource(file), formats: [MP3, ADTS, MATROSKA] });
  const track = (await input.getPrimaryAudioTrack())!;
  const found: { time: number; data: Buffer }[] = [];
  for await (const { timestamp, data } of new EncodedPacketSink(track).packets())
    found.push({ time: timestamp, data: Buffer.from(data) });
  return {
    found,
    sound: [await track.getCodec(), await track.getSampleRate(), await track.getNumberOfChannels()],
  };
}

const song = await readFile("tests/media/song.mp3");
const text = (value: string) => Buffer.from(value);
/** A tag of more than 8 MB, as programs write it that store a large picture in the file. */
const tag = Buffer.concat([
  text("ID3"),
  Buffer.from([3, 0, 0, 4, 64, 0, 0]),
  Buffer.alloc((4 << 21) + (64 << 14), 0xff),
]);
/**
 * This tag has a fixed size of 128 bytes: 3 letters and 125 more.
 */
const endTag = Buffer.concat([text("TAG"), Buffer.alloc(125)]);
/**
 * The size 64 in the head doesn't count the head's own 32 bytes, so the whole tag has 8 + 8 + 80 =
 * 96 bytes. The filling 0xff resembles the start of a frame, so a reader that doesn't skip the
 * whole tag stumbles over it.
 */
const apeTag = Buffer.concat([
  text("APETAGEX"),
  Buffer.from([208, 7, 0, 0, 64, 0, 0, 0]),
  Buffer.alloc(80, 0xff),
]);

/** A frame of an MP3 sound with 32 kbit/s, 44,100 Hz and two channels. */
const plainFrame = (content: number) =>
  Buffer.concat([Buffer.from([0xff, 0xfb, 0x10, 0xc4]), Buffer.alloc(100, content)]);
/** A frame of an MP3 sound of version 2.5 with 8 kbit/s, 8000 Hz and one channel. */
const lowFrame = (content: number) =>
  Buffer.concat([Buffer.from([0xff, 0xe3, 0x18, 0xc4]), Buffer.alloc(68, content)]);
/** A frame of a raw AAC sound with 44,100 Hz and two channels. */
function aacFrame(content: number, hasChecksum = false, blocks = 1): Buffer {
  // The size in an ADTS head includes the head itself, which is two bytes longer with a checksum.
  const size = content + (hasChecksum ? 9 : 7);
  // The size is spread over three bytes: 2 bits, 8 bits and 3 bits. With 200 bytes of content it
  // is 207, stored as 0, 25 and 7 << 5. The lowest bit of the second byte is set if there is no
  // checksum.
  const head = [
    0xff,
    hasChecksum ? 0xf0 : 0xf1,
    0x50,
    0x80 | (size >> 11),
    (size >> 3) & 255,
    (size & 7) << 5,
    blocks - 1,
  ];
  return Buffer.concat([Buffer.from(head), Buffer.alloc(content + (hasChecksum ? 2 : 0), content)]);
}
/**
 * The content runs from 1 to 200 and then repeats, so neighbouring frames differ and a skipped or
 * doubled one is noticed. For `aacFrame` it is also the length, so the sizes vary.
 */
const many = (frame: (content: number) => Buffer, count = 300) =>
  Buffer.concat(Array.from({ length: count }, (_, i) => frame(1 + (i % 200))));

// 90,000 plain frames of 104 bytes make 9,360,000 bytes, more than a piece of 8,388,608. In the
// cut file, the last frame begins 72 bytes before the piece ends and lacks its last 12 bytes, so
// it must be left out, and the second piece contains no frame at all.
test.each([
  ["with the encoder's note", song],
  ["without a note", many(plainFrame)],
  ["of an old version", many(lowFrame)],
  ["longer than a piece", many(plainFrame, 90_000)],
  ["behind a large tag", Buffer.concat([tag, song])],
  ["in front of tags", Buffer.concat([song, apeTag, endTag])],
  ["whose end is missing", song.subarray(0, -50)],
  ["whose last frame is cut where a piece ends", many(plainFrame, 90_000).subarray(0, 8 * 1024 * 1024 + 20)],
  ["joined from two files", Buffer.concat([song, tag, song])],
  ["in raw AAC", many((content) => aacFrame(content))],
  ["in raw AAC with checksums", many((content) => aacFrame(content, true))],
])("a sound %s gets the same packets at the same times in its copy", async (_name, bytes) => {
  const file = new Blob([bytes as Buffer<ArrayBuffer>]);
  const onLength = vi.fn();
  const quick = (await indexQuickly(file, "memory", { onStep() {}, onLength }))!;
  // The length must be reported exactly once, however many pieces the file has.
  expect(onLength.mock.calls).toEqual([[expect.objectContaining({ end: quick.end, noted: quick.noted })]]);
  const [original, copy] = [await packetsOf(file), await packetsOf(quick.copy!)];
  expect(copy.sound).toEqual(original.sound);
  expect(copy.found).toHaveLength(original.found.length);
  for (const [i, { time, data }] of original.found.entries()) {
    const copied = copy.found[i]!;
    // The tolerance is far below the length of a frame, about 0.026 seconds for MP3 at 44,100 Hz,
    // so a shift by one frame still fails.
    expect(Math.abs(copied.time - time)).toBeLessThan(0.002);
    // The headers of raw AAC are no part of the sound.
    const headBytes = original.sound[0] === "aac" ? (data[1]! & 1 ? 7 : 9) : 0;
    expect(copied.data.equals(data.subarray(headBytes))).toBe(true);
  }
  // All frames of a file last equally long, so the distance between the first two gives the total.
  const length = original.found.length * (original.found[1]!.time - original.found[0]!.time);
  expect(quick.end).toBeCloseTo(original.found[0]!.time + length, 3);
});

test.each([
  ["an MP3 file with the encoder's note", Buffer.concat([song, many(plainFrame, 1500)])],
  ["a raw AAC file that is longer than a piece", many((content) => aacFrame(content), 90_000)],
])("in an excerpt of %s, each packet has the same time as in the whole", async (_name, bytes) => {
  const file = new Blob([bytes as Buffer<ArrayBuffer>]);
  const reports = { onStep() {}, onLength() {} };
  const { copy: whole, marks } = (await indexQuickly(file, "memory", reports))!;
  const all = (await packetsOf(whole!)).found;
  // The last mark is the end of the sound, with nothing behind it to copy. So the one before it is
  // the last usable mark.
  for (const mark of [marks![0]!, marks!.at(-2)!]) {
    const excerpt = (await copyExcerpt(file, mark))!;
    const { found } = await packetsOf(excerpt.copy!);
    expect(found[0]!.time).toBeCloseTo(mark.time, 2);
    expect(found.length).toBeGreaterThan(10);
    for (const [i, { time, data }] of found.entries()) {
      // `mark.frame` counts the frames before the mark, so it is also the index of the excerpt's
      // first packet in the whole copy.
      const expected = all[mark.frame + i]!;
      expect(Math.abs(time - expected.time)).toBeLessThan(0.002);
      expect(data.equals(expected.data)).toBe(true);
    }
  }
});

// The free bitrate differs from a plain frame only in its third byte, which is 0x00 instead of
// 0x10.
test.each([
  ["something unknown between its frames", Buffer.concat([many(plainFrame), text("?"), many(plainFrame)])],
  ["a padding in front of it", Buffer.concat([Buffer.alloc(20_000), many(plainFrame)])],
  ["a free bitrate", many((content) => plainFrame(content).fill(0x00, 2, 3))],
  ["another kind of sound behind it", Buffer.concat([many(plainFrame), many(lowFrame)])],
  ["several blocks in a frame", many((content) => aacFrame(content, false, 2))],
  ["no sound", Buffer.alloc(5000, 1)],
  ["no content", Buffer.alloc(0)],
])("a file with %s is left to the thorough reader", async (_name, bytes) => {
  const reports = { onStep() {}, onLength() {} };
  // It has to be null rather than an error, because `indexSound` turns to `thoroughWorker` only if
  // the quick worker finds no sound.
  expect(await indexQuickly(new Blob([bytes as Buffer<ArrayBuffer>]), "memory", reports)).toBeNull();
});

test("players can jump only to the beginning of a cluster, because MP3 frames are silent without those before", () => {
  const starts = Array.from({ length: 100 }, (_, i) => i);
  const format = { rate: 44_100, samplesPerFrame: 1152 } as SoundFormat;
  const ends = starts.map((start) => start + 1);
  const cluster = new Clusters(format, 0).write({ bytes: new Uint8Array(100), starts, ends });
  // The blocks begin behind 14 bytes. Each takes 8 bytes: 7 of its own and the single byte of
  // sound.
  const blocks = starts.map((i) => cluster.subarray(14 + i * 8));
  expect(blocks.map((block) => block[0])).toEqual(starts.map(() => 0xa3));
  // The highest bit of a block's flags marks a place to which players can jump.
  expect(blocks.flatMap((block, i) => (block[6]! & 0x80 ? i : []))).toEqual([0]);
});
