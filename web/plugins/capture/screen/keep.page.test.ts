/*
 * Checks what happens to a finished recording: conversion to MP4, and saving into a native folder,
 * into a browser folder or as a download. Importing `.` fills the shared `Recorder` with its
 * functions. The tests replace `App.env` and browser globals, and the hook after each test resets
 * these and the native folder.
 */
import "../../../shell/files";
import { afterEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { Recorder } from "../screen-api";
import ".";

const film = new Blob(["phim"], { type: "video/webm" });
const NAME = "QuayManHinh-1.webm";
const { env } = App;

afterEach(() => {
  App.env = env;
  // The folder lives in `localStorage`, so it would otherwise carry over into the next test.
  Recorder.setNativeFolder("");
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test("a WebM becomes an MP4 where a service answers, which is asked once; an MP4 never asks", async () => {
  const asked: string[] = [];
  const answer = vi.fn(async (address: string, request?: RequestInit) => {
    asked.push(`${request?.method ?? "GET"} ${address}`);
    return address.endsWith("status")
      ? Response.json({ ffmpeg: true, path: "/usr/bin/ffmpeg" })
      : new Response(new Blob(["mp4"]));
  });
  vi.stubGlobal("fetch", answer);
  expect(await Recorder.transcodeIfNeeded(film, "video/mp4;codecs=avc1", "a.mp4")).toMatchObject({
    blob: film,
    converted: false,
  });
  const made = await Recorder.transcodeIfNeeded(film, "video/webm;codecs=vp9", NAME);
  expect(made).toMatchObject({ name: "QuayManHinh-1.mp4", mime: "video/mp4", converted: true });
  // From here on, requests fail and are no longer added to `asked`. The recording must still come
  // back, unchanged and under its WebM name.
  answer.mockImplementation(async () => new Response("", { status: 500 }));
  expect(await Recorder.transcodeIfNeeded(film, "video/webm", NAME)).toMatchObject({
    blob: film,
    name: NAME,
    converted: false,
  });
  expect(asked).toEqual(["GET /api/ffmpeg/status", "POST /api/ffmpeg/transcode"]);
  App.env = { ...env, kind: "desktop" };
  expect(Recorder.serverBases()).toEqual([]);
});

test.each([
  ["C:\\Quay phim\\", `C:\\Quay phim\\${NAME}`],
  ["/home/an/Quay/", `/home/an/Quay/${NAME}`],
])("the desktop window writes into %s, and downloads what it can't write there", async (folder, path) => {
  const writeFile = vi.fn(async () => true as const);
  vi.stubGlobal("svlNative", { openDialog: vi.fn(), makeFolder: vi.fn(), writeFile });
  App.env = { ...env, kind: "desktop" };
  Recorder.setNativeFolder(folder);
  expect(await Recorder.saveToDisk(film, NAME)).toEqual({ via: "native", path, name: NAME });
  // The whole recording goes out in one write, which is therefore both the first (`append: false`)
  // and the last.
  expect(writeFile.mock.calls[0]).toEqual([path, expect.any(Blob), { append: false, last: true }]);

  vi.spyOn(console, "warn").mockImplementation(() => {});
  // A failed write must not lose the recording, so it is downloaded instead. If the download gives
  // null too, `saveToDisk` passes that on and doesn't report a success.
  writeFile.mockRejectedValue(new Error("đĩa đầy"));
  const download = vi.spyOn(App.util, "download").mockResolvedValue({ via: "download", name: NAME });
  expect(await Recorder.saveToDisk(film, NAME)).toEqual({ via: "download", name: NAME });
  download.mockResolvedValue(null);
  expect(await Recorder.saveToDisk(film, NAME)).toBeNull();
});

test("the browser's folder is kept for the next recording", async () => {
  // `pickFolder` stores the handle in IndexedDB, which can't clone a mock object with functions.
  // The browser's private file system gives a real handle without a dialog.
  const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle("quay", { create: true });
  const picker = vi.fn(async () => folder);
  vi.stubGlobal("showDirectoryPicker", picker);
  vi.spyOn(App.FolderTarget, "available").mockReturnValue(true);
  expect(await Recorder.saveToDisk(film, NAME)).toEqual({ via: "fsa", name: NAME });
  expect(await Recorder.saveToDisk(film, NAME)).toEqual({ via: "fsa", name: NAME });
  // Two saves need only one picker call, because the handle is kept in the database. The id is the
  // prefix "svl-" plus the kind "record".
  expect(picker.mock.calls).toEqual([[expect.objectContaining({ id: "svl-record", mode: "readwrite" })]]);
  // The same name was written twice, so the size of a single film shows that the second save
  // replaced the content and didn't append to it.
  expect((await (await folder.getFileHandle(NAME)).getFile()).size).toBe(film.size);
});
