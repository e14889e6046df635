import { UI } from "../../ui/api";
import "../../model";
import "..";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import clipUrl from "../../../tests/media/clip.mp4?url";
import silentUrl from "../../../tests/media/silent.mp4?url";
import songUrl from "../../../tests/media/song.mp3?url";
import { App } from "../../core/app";
import { Media, type MediaPeaks } from "../media/api";
import { MediaSound } from "./api";

Object.assign(UI, { toast() {} });
const importOne = async (url: string, name: string) => {
  const file = new File([await (await fetch(url)).blob()], name);
  return (await Media.importFiles([file]))[0] as never;
};

beforeEach(() => App.Project.newProject());
afterEach(() => vi.restoreAllMocks());

test("a file is read once for all who draw it, one after the other", async () => {
  const [song, film] = [await importOne(songUrl, "song.mp3"), await importOne(clipUrl, "clip.mp4")];
  const before = MediaSound.reads;
  expect([MediaSound.peaks(song), MediaSound.peaks(film), MediaSound.peaks(song)]).toEqual([
    null,
    null,
    null,
  ]);
  const [heard] = (await Promise.all([song, film].map(MediaSound.whenPeaks))) as MediaPeaks[];
  expect(heard).toMatchObject({ rate: 400, dur: expect.closeTo(4, 1) });
  expect(Math.max(...heard!.peaks)).toBeGreaterThan(0.05);
  expect([MediaSound.peaks(song), MediaSound.reads - before]).toEqual([heard, 2]);
});

test("a silent film is known as such, and another project's media are strangers", async () => {
  const silent = await importOne(silentUrl, "silent.mp4");
  expect(await MediaSound.whenPeaks(silent)).toEqual({ none: true });
  const before = MediaSound.reads;
  expect([MediaSound.peaks(silent), MediaSound.reads]).toEqual([{ none: true }, before]);
  App.Project.newProject();
  const song = await importOne(songUrl, "song.mp3");
  expect([(song as { id: string }).id, MediaSound.peaks(song)]).toEqual([
    (silent as { id: string }).id,
    null,
  ]);
  expect(await MediaSound.whenPeaks(song)).toHaveProperty("n");
});

test("a file that nobody shows any more keeps no other one waiting", async () => {
  const read = vi.spyOn(MediaSound, "read");
  read.mockImplementationOnce((_, __, signal) => {
    return new Promise((resolve) => signal!.addEventListener("abort", () => resolve(false)));
  });
  MediaSound.peaks(await importOne(songUrl, "endless.mp3"));
  await vi.waitFor(() => expect(read).toHaveBeenCalled());
  App.Project.newProject();
  expect(await MediaSound.whenPeaks(await importOne(songUrl, "song.mp3"))).toHaveProperty("n");
});

test("a file that could not be read is tried again when its bytes lie elsewhere", async () => {
  const song = await importOne(songUrl, "song.mp3");
  vi.spyOn(MediaSound, "read").mockRejectedValueOnce(new Error("gone"));
  vi.spyOn(console, "warn").mockReturnValue();
  expect(await MediaSound.whenPeaks(song)).toEqual({ none: true });
  expect(MediaSound.peaks(song)).toEqual({ none: true });
  const { id, file } = song as { id: string; file: Blob };
  Media.rebind(id, file);
  expect(await MediaSound.whenPeaks(song)).toHaveProperty("n");
});

test("sound that cannot be decoded piece by piece is decoded whole", async () => {
  const film = await importOne(clipUrl, "clip.mp4");
  const buffer = new AudioBuffer({ length: 48_000, sampleRate: 48_000 });
  buffer.getChannelData(0).fill(0.5, 24_000);
  vi.spyOn(AudioDecoder, "isConfigSupported").mockResolvedValue({ supported: false } as never);
  vi.spyOn(MediaSound, "decodeFile").mockResolvedValue(buffer);
  const { peaks } = (await MediaSound.whenPeaks(film)) as MediaPeaks;
  expect([peaks[100], peaks[900]]).toEqual([0, 0.5]);
});

test("a sound whose decoder fails halfway is as loud as any other", async () => {
  const loudness = async () => {
    const levels = await MediaSound.levels(await importOne(songUrl, "song.mp3"), App.util.fpsOf());
    if ("none" in levels) throw new Error("no sound");
    return [...levels.channels[0]!].slice(0, 90).map(Math.sqrt);
  };
  const expected = await loudness();
  const { copyTo } = AudioData.prototype;
  let copies = 0;
  vi.spyOn(AudioData.prototype, "copyTo").mockImplementation(function (this: AudioData, ...args) {
    if (++copies > 100) throw new Error("damaged");
    copyTo.apply(this, args);
  });
  const decodeFile = vi.spyOn(MediaSound, "decodeFile");
  expect(await loudness()).toEqual(expected.map((value) => expect.closeTo(value, 2)));
  expect(decodeFile).toHaveBeenCalled();
});
