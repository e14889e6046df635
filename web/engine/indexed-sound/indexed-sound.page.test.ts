/*
 * Checks in a real browser that sounds without a reliable index get an indexed copy, and that
 * players change to it at the right moment. Most tests import a synthetic MP3 file, open it with
 * openSound and wait until the player's address is no longer that of the file. The state of a
 * player is simulated by overriding its properties and dispatching events, as the listeners react
 * to these alone. Media, the project and the spies are shared, so they are reset before each test.
 * The deletion of copies depends on a clock that passTime moves.
 */
import "../../model";
import "..";
import { ALL_FORMATS, BlobSource, EncodedPacketSink, Input } from "mediabunny";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { defaultComp } from "../../model/comp";
import { newLayer } from "../../model/layer";
import { UI } from "../../ui/api";
import { Media } from "../media/api";
import { Engine } from "../playback/api";
import { mustAwaitCopy, openSound } from ".";
import { playExcerpt, playedExcerpt } from "./excerpts";
import { knownLength, rememberLength } from "./known-lengths";

const toast = vi.fn();
UI.toast = toast;

/** Size in bytes and first bytes of silent MP3 packets, with 32 and 320 kbit/s. Each one lasts 1152 samples. */
const PACKETS = { small: [104, 0x10], large: [1044, 0xe0] } as const;
/**
 * About 0.0261 seconds.
 */
const PACKET_SECONDS = 1152 / 44_100;

function packets(kind: keyof typeof PACKETS, count: number): BlobPart[] {
  const [size, bitrate] = PACKETS[kind];
  const packet = new Uint8Array(size);
  // Only the first four bytes are set. The rest stays zero, and all entries of the list share this
  // one array.
  packet.set([0xff, 0xfb, bitrate, 0xc4]);
  return Array.from({ length: count }, () => packet);
}

/** An MP3 file that names no length. Its bitrate rises, so browsers believe that it lasts much longer. */
const uneven = () => new File([...packets("small", 200), ...packets("large", 200)], "bài giảng.mp3");
/**
 * About 10.45 seconds. Judged by the 32 kbit/s of its first packets, the file's 229,600 bytes
 * would last 57.4 seconds.
 */
const LENGTH = 400 * PACKET_SECONDS;

const importOne = async (file: File) => (await Media.importFiles([file]))[0] as MediaItem;

/** Returns a medium as in a project that has just been opened: its file hasn't been read yet. */
async function storedOne(file: File): Promise<MediaItem> {
  const item = await importOne(file);
  // openSound looks up media by address, so the new file and its address must be set on the listed
  // item itself.
  item.file = new File([file], file.name);
  item.url = URL.createObjectURL(item.file);
  return item;
}

async function contentOf(file: Blob) {
  const input = new Input({ source: new BlobSource(file), formats: ALL_FORMATS });
  const track = (await input.getPrimaryAudioTrack())!;
  const found: { time: number; data: Uint8Array }[] = [];
  for await (const { timestamp, data } of new EncodedPacketSink(track).packets()) {
    found.push({ time: timestamp, data });
  }
  return found;
}

beforeEach(() => {
  // This also gives back the real performance.now, which passTime leaves standing still.
  vi.restoreAllMocks();
  App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers: [] }], "C1");
  Media.reset();
  toast.mockClear();
});
// Unused copies are deleted after a while, which only one test waits for.
beforeAll(() => void vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] }));
// Only the interval functions were replaced, so the setTimeout in the last test still runs in real
// time.
afterAll(() => void vi.useRealTimers());

test("a sound without an index plays from a copy that has one, with the same packets at the same times", async () => {
  const item = await storedOne(uneven());
  expect(item.duration).toBeCloseTo(LENGTH, 3);
  expect(toast).not.toHaveBeenCalled();
  const player = new Audio();
  openSound(player, item.url!);
  // No copy is ready at this moment, so the player begins with the file itself. It is paused, and
  // therefore changes as soon as the copy exists.
  expect(player.src).toBe(item.url);
  await expect.poll(() => player.src).not.toBe(item.url);
  const copy = await contentOf(await (await fetch(player.src)).blob());
  const bytes = await new Blob(copy.map(({ data }) => data as BlobPart)).arrayBuffer();
  // The file consists of nothing but packets, so the joined packets of the copy must equal it byte
  // for byte.
  expect(new Uint8Array(bytes)).toEqual(new Uint8Array(await item.file!.arrayBuffer()));
  expect(copy).toHaveLength(400);
  for (const [i, { time }] of copy.entries()) expect(Math.abs(time - i * PACKET_SECONDS)).toBeLessThan(0.001);
  await expect.poll(() => player.duration).toBeCloseTo(LENGTH, 1);

  // A save moves the medium to another file with the same content. Its clips get new players.
  Media.rebind(item.id, item.file!.slice());
  const next = new Audio();
  openSound(next, item.url!);
  // There is no polling here: the copy must be found at once, although the medium now has another
  // Blob.
  expect(next.src).toBe(player.src);

  // If the browser can't play the copy, the sound isn't lost.
  next.dispatchEvent(new Event("error"));
  expect(next.src).toBe(item.url);
});

test.each([
  // Browsers play a Vorbis packet at the time of the one before it.
  ["Ogg Vorbis", "tone.ogg", 2, 1],
  ["M4A with a noted lead-in", "lead-in.m4a", 1.15, 0],
])("a sound in which browsers jump inexactly plays from a copy: %s", async (_, name, seconds, later) => {
  const sound = await (await fetch(new URL(`../../../tests/media/${name}`, import.meta.url))).blob();
  const item = await storedOne(new File([sound], name));
  const player = new Audio();
  openSound(player, item.url!);
  await expect.poll(() => player.src).not.toBe(item.url);
  await expect.poll(() => player.duration).toBeCloseTo(seconds, 1);
  const copy = await contentOf(await (await fetch(player.src)).blob());
  const original = await contentOf(item.file!);
  expect(copy.map(({ data }) => data)).toEqual(original.map(({ data }) => data));
  // With `later` = 1, packet 0 of the copy must have the time of packet 1 in the original, and so
  // on. The last packet of the copy then has no counterpart and isn't compared.
  for (const [i, { time }] of original.slice(later).entries())
    expect(Math.abs(time - copy[i]!.time)).toBeLessThan(0.001);
});

test("a song that was just imported has its copy already", async () => {
  const item = await importOne(uneven());
  await expect
    .poll(() => {
      // Each attempt needs a new player, whose address is read directly after opening. One that
      // was opened earlier could also change later, which would not show that the copy was ready
      // beforehand.
      const player = new Audio();
      openSound(player, item.url!);
      return player.src;
    })
    .not.toBe(item.url);
});

test("a player that sounds changes to the copy only when it jumps or stops", async () => {
  const item = await storedOne(uneven());
  const [jumping, resting] = [new Audio(), new Audio()];
  // A new element is paused and would change at once. This makes switchUnnoticed wait for an event
  // instead.
  Object.defineProperty(jumping, "paused", { value: false });
  for (const player of [jumping, resting]) openSound(player, item.url!);
  // The resting player shows that the copy exists by now, so the next check doesn't pass merely
  // because it came too early.
  await expect.poll(() => resting.src).not.toBe(item.url);
  expect(jumping.src).toBe(item.url);
  jumping.dispatchEvent(new Event("seeking"));
  expect(jumping.src).toBe(resting.src);
});

test("a sound that plays from its beginning goes on without a copy, also if it started late", async () => {
  const item = await storedOne(uneven());
  const player = new Audio();
  openSound(player, item.url!);
  Object.defineProperty(player, "paused", { value: false });
  // The player is at 0. Being 0.6 seconds late is more than MAX_GUESSED_SECONDS, but less than
  // MAX_LATE_SECONDS, and it hasn't jumped, so it may go on. 5 seconds are too many.
  expect([0.6, 5].map((time) => mustAwaitCopy(player, time))).toEqual([false, true]);
  // Behind a jump, nobody knows where it is.
  Object.defineProperty(player, "currentTime", { value: 4 });
  // The handler sees a time of 4, beyond MAX_GUESSED_SECONDS, and notes a jump. The same delay of
  // 0.6 seconds is then no longer accepted.
  player.dispatchEvent(new Event("seeking"));
  expect(mustAwaitCopy(player, 4.6)).toBe(true);
});

// Lets the engine find the player of a layer in `layer.rt.audio`, where the next test puts it.
App.registerLayerType({ id: "sound", hasAudio: true, mediaEl: (layer) => layer.rt.audio ?? null });

test("a clip that starts in the middle of its sound is silent until it is heard at the right place", async () => {
  const item = await storedOne(uneven());
  const player = new Audio();
  // The call is only recorded. The element stays paused, so it changes to the copy without waiting
  // for an event.
  const play = vi.spyOn(player, "play").mockResolvedValue();
  // Ten seconds, like the composition below, so that the time 5 lies within the clip.
  const layer = Object.assign(newLayer("L1", "sound", "L1", [0, 0]), { dur: 10, data: { mediaId: item.id } });
  layer.rt.audio = player;
  App.project.replace([{ comp: { ...defaultComp(), id: "C1", duration: 10 }, layers: [layer] }], "C1");
  openSound(player, item.url!);
  // At its beginning, a sound can be heard at once.
  expect([0, 5].map((time) => mustAwaitCopy(player, time))).toEqual([false, true]);
  App.state.time = 5;
  Engine.syncMedia(true);
  expect(play).not.toHaveBeenCalled();
  await expect.poll(() => player.src).not.toBe(item.url);
  Engine.syncMedia(true);
  expect(play).toHaveBeenCalled();
  Engine.syncMedia(false);
});

test("of a long recording, the wanted part is heard before all of it is copied", async () => {
  // 30,000 packets last about 784 seconds, so 700 is close to the end.
  const item = await importOne(new File(packets("small", 30_000), "ghi âm.mp3"));
  // The player is created without openSound, so no copy of the whole file replaces the excerpt.
  const player = new Audio(item.url);
  // The second time lies far before the first, so the player also has to go back.
  for (const time of [700, 20]) {
    await playExcerpt(player, item, time);
    expect(player.src).toBe(playedExcerpt(player)!.url);
    await expect.poll(() => player.readyState).toBeGreaterThan(1);
    // The time of the element must be that of the whole recording, not one counted from the start
    // of the excerpt.
    expect(player.currentTime).toBeCloseTo(time, 1);
  }
});

test("the length of a recording is known when it is opened again, but not that of another file", async () => {
  const content = packets("small", 1000);
  const length = { end: 26.1, noted: 0, marks: [{ time: 0, frame: 0, at: 0 }] };
  await rememberLength(new File(content, "ghi âm.mp3"), length);
  // The name differs but the content is the same, so the length must be found by content.
  expect(await knownLength(new File(content, "bản sao.mp3"))).toEqual(length);
  // Name and size equal those of the remembered file, and only the last packet differs. Neither of
  // them may be enough to recognise a file.
  const other = new File([...content.slice(0, -1), new Uint8Array(PACKETS.small[0]).fill(1)], "ghi âm.mp3");
  expect(await knownLength(other)).toBeUndefined();
});

test("a sound whose file was out of reach gets its copy when it is opened again", async () => {
  const item = await storedOne(uneven());
  const file = item.file!;
  // An own property hides the method of Blob, which makes reading fail. Deleting it below brings
  // the method back.
  file.slice = () => {
    throw new Error("không đọc được");
  };
  const warning = vi.spyOn(console, "warn").mockReturnValue();
  const unreadable = new Audio();
  openSound(unreadable, item.url!);
  await expect.poll(() => warning.mock.calls.length).toBe(1);
  // Once the attempt has failed, followCopy must forget the original file. Otherwise the player
  // would stay silent, waiting for a copy that never comes.
  await expect.poll(() => mustAwaitCopy(unreadable, 5)).toBe(false);
  Reflect.deleteProperty(file, "slice");
  // The first player is no longer followed, so a new one is opened. The failure must not have been
  // remembered for the file.
  const player = new Audio();
  openSound(player, item.url!);
  await expect.poll(() => player.src).not.toBe(item.url);
});

test("the guessed length of a stored medium is corrected when its sound is opened", async () => {
  const item = await storedOne(uneven());
  // Any wrong value will do. followCopy corrects it when the copy arrives, even though nothing is
  // played.
  item.duration = 42;
  openSound(new Audio(), item.url!);
  await expect.poll(() => item.duration).toBeCloseTo(LENGTH, 3);
});

test("a sound behind a long padding gets its true length and a copy", async () => {
  const tag = new Uint8Array([0x49, 0x44, 0x33, 3, 0, 0, 0, 0, 0, 10, ...new Array(10).fill(1)]);
  // The padding comes first in the file, or directly behind the tag. Counted as sound with 32
  // kbit/s, its 20,000 bytes would add 5 seconds.
  for (const before of [[], [tag]]) {
    const item = await importOne(new File([...before, new Uint8Array(20_000), uneven()], "bài hát.mp3"));
    expect(item.duration).toBeCloseTo(LENGTH, 3);
    const player = new Audio();
    openSound(player, item.url!);
    await expect.poll(() => player.src).not.toBe(item.url);
  }
});

/**
 * Fetching a blob address fails once it has been revoked, which counts as not kept.
 */
const isKept = async (url: string) => (await fetch(url).catch(() => null))?.ok ?? false;

/** Lets so much time pass that unused copies are deleted. */
function passTime(ms: number): void {
  // The clock may already be replaced by an earlier call, so the times of several calls add up.
  const time = performance.now() + ms;
  vi.spyOn(performance, "now").mockReturnValue(time);
  // Ten seconds of intervals are enough for the regular check to run. How long a copy seems unused
  // depends on the clock set above.
  vi.advanceTimersByTime(10_000);
}

test("a copy that nobody plays any more is deleted", async () => {
  const item = await importOne(uneven());
  const player = new Audio();
  openSound(player, item.url!);
  await vi.waitFor(() => expect(player.src).not.toBe(item.url));
  const { src } = player;
  passTime(60_000);
  // A minute passes without harm while the player has the address of the copy.
  expect(await isKept(src)).toBe(true);
  player.removeAttribute("src");
  passTime(10_000);
  // The time counts from when the copy fell out of use, not from when it was made: 10 seconds are
  // too few, 70 are enough.
  expect(await isKept(src)).toBe(true);
  passTime(60_000);
  expect(await isKept(src)).toBe(false);
});

test("a copy is kept for a player that still sounds, however long that takes", async () => {
  const item = await storedOne(uneven());
  const [sounding, resting] = [new Audio(), new Audio()];
  Object.defineProperty(sounding, "paused", { value: false });
  for (const player of [sounding, resting]) openSound(player, item.url!);
  await vi.waitFor(() => expect(resting.src).not.toBe(item.url));
  // From here on, no player has the address of the copy. Only the entry in nextAddresses keeps it
  // for the sounding player.
  resting.removeAttribute("src");
  // Three minutes are far more than the time after which the test above finds its copy deleted.
  for (let minute = 0; minute < 3; minute++) passTime(60_000);
  expect(sounding.src).toBe(item.url);
  // The event alone triggers the change, although `paused` still says false.
  sounding.dispatchEvent(new Event("pause"));
  expect(sounding.src).not.toBe(item.url);
  expect(await isKept(sounding.src)).toBe(true);
});

test("a copy that can't be read any more is made anew, but not for ever", async () => {
  const item = await storedOne(uneven());
  const [player, other] = [new Audio(), new Audio()];
  const copies = new Set<string>();
  for (const one of [player, other]) openSound(one, item.url!);
  for (let time = 0; time < 3; time++) {
    for (const one of [player, other]) await vi.waitFor(() => expect(one.src).not.toBe(item.url));
    // Both players must share one copy. The second error reports the same old address as the
    // first, and must not lead to a separate copy.
    expect(player.src).toBe(other.src);
    copies.add(player.src);
    for (const one of [player, other]) {
      one.dispatchEvent(new Event("error"));
      // The return to the file happens within the event handler, so it is visible without waiting.
      expect(one.src).toBe(item.url);
    }
    // Meanwhile, the file itself would be heard at a wrong place.
    if (time < 2) expect(mustAwaitCopy(player, 5)).toBe(true);
  }
  // Had a broken copy been handed out again, its address would be in the set only once.
  expect(copies.size).toBe(3);
  // After three failed copies, the player falls back to the file for good, as an inexact sound is
  // better than none.
  await vi.waitFor(() => expect(mustAwaitCopy(player, 5)).toBe(false));
  expect(player.src).toBe(item.url);
});

test("an incomplete download is reported, but not a sound that was merely estimated wrong", async () => {
  const song = await (await fetch(new URL("../../../tests/media/song.mp3", import.meta.url))).blob();
  const half = await importOne(new File([song.slice(0, song.size / 2)], "nửa.mp3"));
  // The readable half must still be imported, with a usable length.
  expect(half.duration).toBeGreaterThan(0);
  // The first test covers the other case: its uneven file is easily estimated wrong, but brings no
  // message.
  expect(toast.mock.calls.flat().join()).toContain("bị hỏng một phần");
});

test("other sounds are played as they are", async () => {
  const item = await importOne(
    new File([Media._wav(new AudioBuffer({ length: 8000, sampleRate: 8000 }))], "a.wav"),
  );
  const player = new Audio();
  openSound(player, item.url!);
  // No change is expected, so there is nothing to poll for. The pause gives an unwanted copy time
  // to appear.
  await new Promise((resolve) => setTimeout(resolve, 200));
  // 8000 samples at 8000 Hz last 1 second. The time 0.5 is beyond MAX_GUESSED_SECONDS, so false
  // means that no copy is awaited any more.
  expect([player.src, item.duration, mustAwaitCopy(player, 0.5)]).toEqual([item.url, 1, false]);
});
