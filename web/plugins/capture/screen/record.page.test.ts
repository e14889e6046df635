/*
 * Drives the screen recorder in a real browser page, with a canvas whose captured stream is
 * offered as the shared tab. A typical test starts through `record`, lets `recorded` wait until
 * the pump has counted more pictures, calls `Recorder.stop` and gets the film from `finished`. The
 * tests then compare the film's size, length or colours, the messages and what is left of the
 * recording. The canvas, the mocks for messages, downloads and sharing, and the promise `saved`
 * are shared by the tests, so they are set up again before a test, and a save still under way is
 * awaited after it.
 */
import "../../../model";
import "../../../engine";
import "../../../ui";
import "../../../shell/files";
import "../../../layers";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { MediaItem } from "../../../core/records";
import { Media } from "../../../engine/media/api";
import { defaultComp } from "../../../model/comp";
import { noteExport } from "../../../shell/export/running";
import { FolderTarget } from "../../../shell/files/api";
import { leaveReason, leaveSteps } from "../../../shell/leave";
import { UI } from "../../../ui/api";
import { type ActiveRecording, Recorder } from "../screen-api";
import ".";

/**
 * By default a capture asks for neither sound nor a region and puts its result on the timeline.
 * Tests override single fields through `record`.
 */
const OPTIONS = { sys: false, mic: false, region: false, timeline: true };
const toast = vi.fn();
const download = vi.fn<typeof App.util.download>();
/**
 * Sleeps on a real timeout. It must not be used while `setTimeout` is faked, because the promise
 * would then wait for somebody to advance the clock.
 */
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

/** Fake browser tab of 321 × 201 pixels. */
const screen = document.createElement("canvas");

/** Shows a slide on the fake tab. */
function turn(colour: string): void {
  const ctx = screen.getContext("2d")!;
  ctx.fillStyle = colour;
  ctx.fillRect(0, 0, screen.width, screen.height);
}

/** Returns a new stream of the fake tab. As with real tabs, it delivers a picture only when something changes. */
function share(): MediaStream {
  const stream = screen.captureStream();
  // The track of a canvas doesn't report that it shows a browser tab, so its settings are
  // replaced.
  stream.getVideoTracks()[0].getSettings = () => ({ displaySurface: "browser" });
  // A canvas stream takes a picture when the canvas is painted, so painting after the capture has
  // begun gives the track something to deliver. Tests that look at colours rely on this first
  // slide being red.
  turn("#ff0000");
  return stream;
}

/**
 * Keeps the promise of the latest save, so that a test can wait for it. Otherwise its messages would appear in the
 * next test.
 */
const { _finish } = Recorder;
let saved: Promise<void> = Promise.resolve();
// The recorder's `onstop` looks up `_finish` on `Recorder` when it runs, so replacing the property
// is enough to catch the promise.
Recorder._finish = () => (saved = _finish());

/**
 * Tests read the streams handed out from `shared.mock.results`, to see whether their tracks were
 * stopped or to stop them early.
 */
const shared = vi.fn(async () => share());

beforeEach(() => {
  // Some tests resize the tab to 100 × 400, so the odd size is restored here. The expected film
  // sizes are calculated from 321 × 201.
  Object.assign(screen, { width: 321, height: 201 });
  // The project starts with one composition of one second and no layers. Tests about lengthening
  // and about added layers count from there.
  App.project.replace([{ comp: { ...defaultComp(), id: "C1", duration: 1 }, layers: [] }], "C1");
  Media.reset();
  App.state.time = 0;
  UI.toast = toast.mockClear();
  // A recording that a test ends at once has no picture, which the program logs as an error.
  vi.spyOn(console, "error").mockImplementation(() => {});
  App.util.download = download.mockReset().mockImplementation(async (_, name) => ({ via: "download", name }));
  navigator.mediaDevices.getDisplayMedia = shared.mockReset().mockImplementation(async () => share());
  // Without a folder to write to, a film is saved through the mocked `download`.
  vi.spyOn(FolderTarget, "available").mockReturnValue(false);
});
afterEach(async () => {
  Recorder.stop();
  // `busy` turns false as soon as the recording is taken over for finishing, while its film may
  // still be in the making. So `saved` is awaited too, and the mocks are restored only afterwards,
  // because the save still uses them.
  await vi.waitFor(() => expect(Recorder.busy).toBe(false));
  await saved;
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const said = () => toast.mock.calls.map(([text]) => text as string);
const dead = (stream: MediaStream) => stream.getTracks().every(({ readyState }) => readyState === "ended");

/**
 * The cast hides that `begin` returns null when a capture is refused, given up or already running.
 * Tests of those cases compare the result with null.
 */
async function record(options = {}): Promise<ActiveRecording> {
  return (await Recorder.begin("record", { ...OPTIONS, ...options })) as ActiveRecording;
}

/** Waits until `more` further pictures are recorded. */
async function recorded(more: number): Promise<void> {
  // A recording has a pump only if its picture is cropped or resized. The shared tab fulfils this
  // even without a region. Repeated pictures count as well, so the wait also ends while the tab
  // stands still.
  const { pump } = Recorder.current!;
  const wanted = pump!.frames + more;
  await vi.waitFor(() => expect(pump!.frames).toBeGreaterThanOrEqual(wanted));
}

async function finished(): Promise<MediaItem> {
  // The message is the sign that the film is in the library. Messages and library are emptied
  // before a test, so neither can come from an earlier one.
  await vi.waitFor(() => expect(said().some((text) => text.startsWith("Đã lưu"))).toBe(true));
  return Media.list()[0];
}

describe("a recording", () => {
  test("of a region is a film of even size and true length, on the timeline, which grows with it", async () => {
    const region = { x: 0.5, y: 0, w: 0.5, h: 0.5 };
    vi.spyOn(Recorder, "pickRegion").mockResolvedValue({ kind: "region", region });
    const { display, pump } = await record({ region: true });
    expect(Recorder.getRegion()).toEqual(region);
    await recorded(1);
    const early = Recorder.elapsed() / 1000;
    await recorded(5);
    const late = Recorder.elapsed() / 1000;
    Recorder.stop();
    const item = await finished();
    // Half of 321 × 201 is 160.5 × 100.5, which becomes the even size 160 × 100.
    expect(item).toMatchObject({ kind: "video", width: 160, height: 100 });
    expect(item.name).toMatch(/^QuayManHinh-\d{8}-\d{6}\.(mp4|webm)$/);
    // The first pictures were recorded before `early`, the last ones after `late`. The film lasts at least for the
    // time between.
    expect(item.duration).toBeGreaterThan((late - early) * 0.9);
    // The captured tracks have ended, the pump has counted at least the 1 + 5 pictures waited for,
    // and the bar is gone from the page.
    expect([dead(display), pump!.frames >= 6, document.getElementById("svl-rec-bar")]).toEqual([
      true,
      true,
      null,
    ]);
    const [layer] = App.project.layers;
    expect(App.project.comp.duration).toBeGreaterThanOrEqual(layer.start + layer.dur - 0.05);
    expect(said().at(-1)).toContain(" — đã tải xuống và thêm vào timeline");
    expect(download.mock.calls[0]?.[1]).toBe(item.name);
  });

  test("that reaches past the film's end makes it longer in a step of its own", async () => {
    App.Project.addLayer("null", { start: 0, dur: 1 });
    // From 0.9 s there is only 0.1 s left until the end at 1 s, so even a short recording reaches
    // past it.
    App.state.time = 0.9;
    await record();
    // Pictures of a standing tab come a fifth of a second apart.
    await recorded(4);
    // The event must be cancelable, otherwise `preventDefault` has no effect and
    // `defaultPrevented` stays false.
    const leave = new Event("beforeunload", { cancelable: true });
    leaveSteps.each((step) => step.run(leave as BeforeUnloadEvent));
    expect(leave.defaultPrevented).toBe(true);
    Recorder.stop();
    const { name } = await finished();
    const steps = App.History.undoStack.map(({ label }) => label);
    // Because these are two steps, the first undo takes back only the lengthening, and the second
    // one removes the layer.
    expect(steps.slice(-2)).toEqual([`Thêm ${name}`, "Kéo dài bố cục sau bản quay"]);
    const { start, dur } = App.project.layers.find(({ type }) => type === "video")!;
    expect(start + dur).toBeGreaterThan(1);
    // The new length is rounded up to whole seconds. A film of 0.7 s that starts at 0.9 s ends at
    // 1.6 s, so the composition gets 2 s.
    expect(App.project.comp.duration).toBe(Math.ceil(start + dur));
  });

  test("leaves its pauses out, shows them, and ends with the browser's own button", async () => {
    const { display } = await record({ timeline: false });
    await vi.waitFor(() => expect(document.getElementById("svl-rec-bar")).toBeTruthy());
    const bar = document.getElementById("svl-rec-bar")!;
    const button = (label: string) =>
      [...bar.querySelectorAll("button")].find((one) => one.textContent === label)!;
    await pause(400);
    button("Tạm dừng").click();
    const shown = Recorder.elapsed();
    const pausedAt = performance.now();
    await pause(900);
    // A second `pause` returns early, because the recorder's state is no longer "recording". If it
    // set `pauseAt` again, the elapsed time would jump forward by the 900 ms.
    Recorder.pause();
    expect(Recorder.elapsed()).toBe(shown);
    expect(bar.querySelector(".svl-rec-label")?.textContent).toBe("Tạm dừng");
    const goneOnAt = performance.now();
    button("Tiếp tục").click();
    await pause(400);
    const length = Recorder.elapsed();
    // The limit leaves the pause out: about 400 ms before it and 400 ms after it give about 800
    // ms, not 1700 ms.
    expect(length).toBeLessThanOrEqual(shown + performance.now() - goneOnAt);
    const [track] = display.getVideoTracks();
    track.stop();
    // A track that a script stops doesn't fire "ended" itself, so the event that the browser's own
    // button causes is sent by hand.
    track.dispatchEvent(new Event("ended"));
    const item = await finished();
    // With 0.8 s recorded and a pause of 0.9 s, the film must stay below 0.8 + 0.72 = 1.52 s. A
    // film that contained the pause would last about 1.7 s.
    expect(item.duration).toBeLessThan((length + (goneOnAt - pausedAt) * 0.8) / 1000);
    expect(said().at(-1)).toContain(" và thêm vào thư viện");
    expect(App.project.layers).toEqual([]);
  });

  test("is the only one: another start loses nothing of it", async () => {
    const first = await record();
    expect(await record()).toBeNull();
    Recorder.open("shot");
    // One message comes from the second `record`, the other from `open`. Neither of them asks for
    // the screen again or shows a dialog.
    expect(said().filter((text) => text === "Đang quay màn hình…")).toHaveLength(2);
    expect([Recorder.current, shared.mock.calls.length, document.querySelector(".dlg")]).toEqual([
      first,
      1,
      null,
    ]);
  });

  test.each(["cut", "drawn"])(
    "keeps its size when the window that it shows gets another: %s",
    async (way) => {
      // Without this class the region can't be cut out as a track of its own, so it is drawn on a
      // canvas, which the recording then carries.
      if (way === "drawn") vi.stubGlobal("MediaStreamTrackGenerator", undefined);
      // A width of 0.9 is below the 0.999 from which a region counts as whole, so the picture is
      // really cropped.
      const region = { x: 0, y: 0, w: 0.9, h: 1 };
      vi.spyOn(Recorder, "pickRegion").mockResolvedValue({ kind: "region", region });
      const { canvas } = await record({ region: true });
      expect(Boolean(canvas)).toBe(way === "drawn");
      await recorded(2);
      Object.assign(screen, { width: 100, height: 400 });
      await recorded(4);
      // The narrow picture is fitted into the frame, so the sides are black.
      const side = () => canvas!.getContext("2d")!.getImageData(2, 100, 1, 1).data;
      // The region is now 90 × 400 pixels. Fitted into 200 rows it is 45 columns wide, so column 2
      // of the 288 lies beside it. The cut variant has no canvas to look at.
      if (canvas) await vi.waitFor(() => expect([...side()]).toEqual([0, 0, 0, 255]));
      Recorder.stop();
      // 0.9 × 321 is 288.9, which becomes 288, and the 201 rows become 200. The later size of the
      // tab has no influence.
      expect(await finished()).toMatchObject({ width: 288, height: 200 });
    },
  );
});

test("a window that gets another size is fitted into the film, which stays whole", async () => {
  await record();
  await recorded(1);
  const early = Recorder.elapsed() / 1000;
  await recorded(2);
  Object.assign(screen, { width: 100, height: 400 });
  await recorded(4);
  const late = Recorder.elapsed() / 1000;
  Recorder.stop();
  const film = await finished();
  expect(film).toMatchObject({ width: 320, height: 200 });
  // If the change of size had ended the film, it would lack the time in which the last four
  // pictures were recorded.
  expect(film.duration).toBeGreaterThan((late - early) * 0.9);
});

/** Returns the red, green and blue parts of a film's picture at a time in seconds, each either 0 or 1. */
async function colourAt({ file }: MediaItem, time: number): Promise<number[]> {
  const film = Object.assign(document.createElement("video"), {
    muted: true,
    src: URL.createObjectURL(file!),
  });
  await vi.waitFor(() => expect(film.readyState).toBeGreaterThan(1));
  film.currentTime = time;
  // The listener is added after the seek has begun, but the event can't be missed, because it is
  // fired in a later task.
  await new Promise((done) => film.addEventListener("seeked", done, { once: true }));
  const ctx = new OffscreenCanvas(1, 1).getContext("2d")!;
  const seen = () => {
    ctx.drawImage(film, 20, 20, 1, 1, 0, 0, 1, 1);
    // Compression shifts colours a little, so each part is rounded to 0 or 1. For example, 240 of
    // 255 gives 1 and 15 gives 0.
    return [...ctx.getImageData(0, 0, 1, 1).data].map((value) => Math.round(value / 255));
  };
  // On a busy computer the player may still have nothing to draw, which leaves the canvas transparent.
  await vi.waitFor(() => expect(seen()[3]).toBe(1));
  URL.revokeObjectURL(film.src);
  return seen().slice(0, 3);
}

test("a tab that shows a new slide only during a pause is recorded with each slide, at full length", async () => {
  await record();
  await recorded(4);
  Recorder.pause();
  const paused = Recorder.elapsed() / 1000;
  // The tab changes while nothing is recorded and then stands still. The blue slide gets into the
  // film only because `resume` has the pump pass on its latest picture again.
  turn("#0000ff");
  await pause(300);
  Recorder.resume();
  await recorded(4);
  const length = Recorder.elapsed() / 1000;
  Recorder.stop();
  const film = await finished();
  expect(film.duration).toBeGreaterThan(length - 1);
  // Half of the time before the pause lies well inside the red part. With a pause at 0.8 s, the
  // picture at 0.4 s is looked at.
  expect(await colourAt(film, paused / 2)).toEqual([1, 0, 0]);
  expect(await colourAt(film, film.duration - 0.1)).toEqual([0, 0, 1]);
});

test("a recording that ends during an export isn't in its film: the layer comes afterwards, at the playhead", async () => {
  App.Project.addLayer("null", { start: 0, dur: 1 });
  const end = noteExport();
  App.state.time = 0.9;
  await record();
  await recorded(4);
  Recorder.stop();
  await finished();
  expect(said().at(-1)).toContain("timeline khi xuất xong");
  expect(App.project.layers).toHaveLength(1);
  // The playhead moves from 0.9 s to 0.3 s before the export ends. A layer that starts at 0.3 s
  // shows that the position is read at the end of the export, not when the recording stopped.
  App.state.time = 0.3;
  end();
  await vi.waitFor(() => expect(App.project.layers).toHaveLength(2));
  expect(App.project.layers.find(({ type }) => type === "video")?.start).toBeCloseTo(0.3, 1);
});

test("the editor stays in front of a shared tab while the user has a question to answer", async () => {
  // One mock serves all instances of the class below, so its calls are counted across both
  // recordings.
  const focus = vi.fn();
  vi.stubGlobal(
    "CaptureController",
    class {
      setFocusBehavior = focus;
    },
  );
  vi.spyOn(Recorder, "pickRegion").mockResolvedValue({ kind: "cancel", region: null });
  await record({ region: true });
  expect(focus.mock.calls).toEqual([["no-focus-change"]]);
  await record();
  // The second recording asks for no region, so the count stays at the one call made by the first.
  expect(focus).toHaveBeenCalledTimes(1);
});

test("on a full disk a recording ends, is kept, and is saved when there is room again", async () => {
  vi.spyOn(Recorder, "ensureFolder").mockResolvedValue("/quay");
  const write = vi.spyOn(FolderTarget, "write");
  // Only the first write fails. The click on the dialog's button leads to the second one, which
  // succeeds.
  write.mockRejectedValueOnce(new DOMException("Ổ đĩa đã đầy", "QuotaExceededError")).mockResolvedValue();
  const room = () => {
    // With 2 MB recorded, 3 MB are free beyond the 300 MiB: enough for one more copy, but not for
    // two. Once the recording is taken over, `current` is null and just 1000 bytes are left.
    const { current } = Recorder;
    // During the recording there is room for one more copy of it, but saving needs two.
    return current ? 300 * 1_048_576 + 1.5 * new Blob(current.chunks).size : 1000;
  };
  const storage = vi.fn(async () => ({ usage: 0, quota: 0, persisted: true, free: room() }));
  App.Projects = { storage } as never;
  // Only intervals are faked. `pause` still sleeps on a real timeout, and the browser's recorder
  // works in real time.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { chunks } = await record();
  // Both clocks move on by 30 ms a round until the recorder has delivered its first piece, because
  // the free room is calculated from the size of the pieces.
  for (; !chunks.length; await pause(30)) vi.advanceTimersByTime(30);
  vi.advanceTimersByTime(5000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(Recorder.busy).toBe(false));
  expect(document.querySelector(".notice")?.textContent).toContain("Ổ đĩa sắp đầy");
  await vi.waitFor(() => expect(document.querySelector(".dlg-title")?.textContent).toContain("Chưa lưu"));
  // The project's copy of the film must not take the room that the file needs.
  expect(Media.list()).toEqual([]);
  document.querySelector<HTMLButtonElement>(".dlg-foot .btn.primary")!.click();
  expect(await finished()).toBeDefined();
  expect(write).toHaveBeenCalledTimes(2);
  expect(download).not.toHaveBeenCalled();
  // Restoring the mocks doesn't undo a plain assignment, so the property is removed by hand.
  delete (App as { Projects?: unknown }).Projects;
});

test("a screenshot has the exact region, is no file on the disk and makes no film longer", async () => {
  vi.spyOn(Recorder, "pickRegion").mockResolvedValue({
    kind: "region",
    region: { x: 0, y: 0, w: 101 / 321, h: 51 / 201 },
  });
  const item = (await Recorder.begin("shot", { ...OPTIONS, region: true })) as MediaItem;
  // The region is given as 101 / 321 and 51 / 201, so it covers exactly 101 × 51 pixels. Unlike a
  // film, a picture keeps an odd size.
  expect(item).toMatchObject({ kind: "image", width: 101, height: 51 });
  expect(said()).toEqual([`Đã chụp và thêm vào thư viện + timeline: ${item.name}`]);
  expect(download).not.toHaveBeenCalled();
  const stream = (await shared.mock.results[0].value) as MediaStream;
  expect([dead(stream), App.state.selection.length]).toEqual([true, 1]);
});

// The first two errors have the same name and differ only in their message. A refusal by the user
// is a mere warning, a refusal by the system is an error.
test.each([
  [
    new DOMException("Permission denied by user", "NotAllowedError"),
    "Đã hủy chọn màn hình / cửa sổ.",
    "warn",
  ],
  [
    new DOMException("Permission denied by system", "NotAllowedError"),
    "Không được phép chia sẻ màn hình (NotAllowedError: Permission denied by system)",
    "error",
  ],
  [new DOMException("x", "NotFoundError"), "Không tìm thấy màn hình / cửa sổ để quay. (x)", "error"],
  [new DOMException("y", "DataError"), "Không chia sẻ được màn hình: DataError — y", "error"],
])("%s is told once, and the next capture may begin", async (error, text, kind) => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // Only the next request fails. The one after it gets a stream again, which shows that the
  // failure left nothing locked.
  shared.mockRejectedValueOnce(error);
  expect(await record()).toBeNull();
  expect(toast.mock.calls).toEqual([[text, kind]]);
  expect(await record()).not.toBeNull();
});

test("giving up the region frees the screen and keeps the old region", async () => {
  Recorder.setRegion({ x: 0.8, y: 0, w: 0.5, h: 1 });
  const kept = Recorder.getRegion();
  // A region that starts at 0.8 has only 0.2 left up to the right edge, so the width of 0.5 is cut
  // down. The subtraction isn't exact in floating point, hence the approximate comparison.
  expect(kept?.w).toBeCloseTo(0.2);
  vi.spyOn(Recorder, "pickRegion").mockResolvedValue({ kind: "cancel", region: null });
  expect(await record({ region: true })).toBeNull();
  expect([dead((await shared.mock.results[0].value) as MediaStream), said()]).toEqual([true, []]);
  expect(Recorder.getRegion()).toEqual(kept);
});

test("sharing that ends before the recording begins, or a recorder that refuses, leaves nothing under way", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(Recorder, "pickRegion").mockImplementation(async () => {
    // Ends the sharing while the question about the region is still open. The answer that follows
    // would otherwise start a recording of the full screen.
    Recorder.stopTracks((await shared.mock.results[0].value) as MediaStream);
    return { kind: "full", region: null };
  });
  expect(await record({ region: true })).toBeNull();
  vi.spyOn(MediaRecorder.prototype, "start").mockImplementationOnce(() => {
    throw new DOMException("không ghi được", "NotSupportedError");
  });
  // The parts of the array are evaluated in order, so `busy` is read after the failed start has
  // been cleaned up.
  expect([await record(), Recorder.busy]).toEqual([null, false]);
  expect(said()).toEqual([
    "Đã hủy chọn màn hình / cửa sổ.",
    "Không chia sẻ được màn hình: NotSupportedError — không ghi được",
  ]);
  expect(await record()).not.toBeNull();
});

test("a microphone that ends is told of in the bar, and afterwards until somebody has read it", async () => {
  // An audio destination provides a stream with a sound track, so the test needs no real
  // microphone.
  const { stream } = new AudioContext().createMediaStreamDestination();
  vi.spyOn(navigator.mediaDevices, "getUserMedia").mockResolvedValue(stream);
  await record({ mic: true });
  expect(leaveReason()?.message).toContain("Đang quay màn hình");
  // The event must come while the recording is running, because the listener ignores a microphone
  // whose recording is no longer the current one.
  stream.getTracks()[0].dispatchEvent(new Event("ended"));
  await vi.waitFor(() =>
    expect(document.querySelector(".svl-rec-label")?.textContent).toContain("Micro đã ngắt"),
  );
  Recorder.stop();
  const notice = () => document.querySelector(".notice")?.textContent;
  await vi.waitFor(() => expect(notice()).toContain("Micro đã ngắt"));
  await saved;
  expect(leaveReason()).toBeUndefined();
  await record();
  await vi.waitFor(() => expect(notice()).toBeUndefined());
});

test("a refused microphone only warns; a refused screen sound leaves a silent film", async () => {
  vi.spyOn(navigator.mediaDevices, "getUserMedia").mockRejectedValue(
    new DOMException("Requested device not found", "NotFoundError"),
  );
  const { out } = await record({ mic: true, sys: true });
  expect(said()[0]).toBe("Không bật được micro: không tìm thấy micro nào");
  // The tab's stream has no sound track and the microphone was refused, so there is nothing to mix
  // and the film gets no sound track at all.
  expect(out.getAudioTracks()).toEqual([]);
});

test("frames of a track that ends are taken from the picture, each one is closed", async () => {
  const closed = vi.spyOn(VideoFrame.prototype, "close");
  const stream = share();
  const video = Object.assign(document.createElement("video"), { srcObject: stream, muted: true });
  await video.play();
  const pump = Recorder.startCropPump(video, stream, null, document.createElement("canvas"));
  const colours = ["#00ff00", "#0000ff"];
  await vi.waitFor(() => {
    // `waitFor` repeats this function until it passes. Each attempt paints the tab again, so the
    // track keeps getting new pictures.
    turn(colours[pump.frames % 2]);
    expect(pump.frames).toBeGreaterThan(3);
  });
  expect([pump.kind, closed.mock.calls.length >= 3]).toEqual(["track", true]);
  Recorder.stopTracks(stream);
  // When the track ends, its reader reports the end, and the pump goes on by the clock of a
  // worker, which draws from the video element.
  await vi.waitFor(() => expect(pump.kind).toBe("worker"));
  const before = pump.frames;
  await vi.waitFor(() => expect(pump.frames).toBeGreaterThan(before + 3));
  pump.stop();
  const after = pump.frames;
  // At 30 pictures a second, a clock still running would add about six within these 200 ms.
  await pause(200);
  expect(pump.frames).toBe(after);
});

test("a standing picture is recorded at once, also if the track delivers it only after the next change", async () => {
  vi.stubGlobal(
    "MediaStreamTrackProcessor",
    class {
      /**
       * This stream never delivers anything, so the first picture can come only from the video
       * element and the following ones only from repeating it.
       */
      readable = new ReadableStream();
    },
  );
  const stream = share();
  const video = Object.assign(document.createElement("video"), { srcObject: stream, muted: true });
  // The pump takes the present picture only if the video already has one, so playback must have
  // begun before.
  await video.play();
  const pump = Recorder.startCropPump(video, stream, null, document.createElement("canvas"));
  await vi.waitFor(() => expect(pump.frames).toBeGreaterThan(1));
  expect(pump.kind).toBe("track");
  // No recording owns this pump, so stopping the recorder after the test wouldn't end its clock.
  pump.stop();
});

test("the dialog names the folder as soon as it is chosen, and waits for another click if that took long", async () => {
  let folder = "Chưa chọn";
  vi.spyOn(Recorder, "folderLabel").mockImplementation(() => folder);
  vi.spyOn(Recorder, "ensureFolder").mockImplementation(async () => (folder = "/nhà/Bản ghi"));
  // Browsers let a page ask for the screen only shortly after a click. This reports that the time
  // since the click has run out while the folder was chosen.
  vi.stubGlobal("navigator", { ...navigator, userActivation: { isActive: false } });
  Recorder.showStartDialog("record");
  const dialog = document.querySelector<HTMLElement>(".dlg")!;
  dialog.querySelector<HTMLElement>(".dlg-foot .btn.primary")!.click();
  await vi.waitFor(() => expect(dialog.textContent).toContain("lần nữa để chọn màn hình"));
  expect(dialog.textContent).toContain("Thư mục lưu: /nhà/Bản ghi");
  dialog.querySelector<HTMLElement>(".dlg-foot .btn")!.click();
});

test("times and names", () => {
  // Parts of a second are cut off: 3,599,999 ms are 3599 whole seconds, shown as 59:59. One
  // millisecond more makes an hour, and only then do hours appear.
  expect([0, 3_599_999, 3_600_000].map(Recorder.formatTime)).toEqual(["00:00", "59:59", "1:00:00"]);
  // Months count from 0 in `Date`, so month 0 appears as 01 in the name.
  expect(Recorder.fileName("ChupManHinh", "png", new Date(2026, 0, 2, 3, 4, 5))).toBe(
    "ChupManHinh-20260102-030405.png",
  );
});
