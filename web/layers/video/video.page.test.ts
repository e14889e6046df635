/*
 * Draws video layers into a small canvas and reads the number that the sample films show in each
 * picture, so a test knows exactly which picture it got. Every test starts with a fresh project
 * and one imported film. Most then set the time, let the engine bring the video elements in line
 * with it and draw. Since elements seek in their own time, the checks are mostly repeated until
 * the expected number appears.
 */
import "../../model";
import "../../engine";
import "..";
import { MkvOutputFormat } from "mediabunny";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { COUNTER_WITH_SOUND as COUNTER, numberIn } from "../../../tests/counter";
import counterUrl from "../../../tests/media/counter.mp4?url";
import fragmentsUrl from "../../../tests/media/fragments.mp4?url";
import openGopUrl from "../../../tests/media/open-gop.mp4?url";
import { remux } from "../../../tests/remux";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { defaultComp } from "../../model/comp";

const SIZE = { width: 160, height: 32 };

// The helpers `add` and `freeze` count on the film imported here having the id "m1".
beforeEach(async () => {
  const comp = { ...defaultComp(), ...SIZE, id: "C1", fps: 30 };
  App.project.replace([{ comp, layers: [] }], "C1");
  App.Media.reset();
  await App.Media.importFiles([new File([await (await fetch(COUNTER.url)).blob()], "a.mp4")]);
});

/**
 * Each call draws on a new canvas, so a layer that draws nothing can't pass with a picture left
 * from an earlier call. The time given here doesn't change `App.state.time`.
 */
function frame(t = 0): OffscreenCanvas {
  const canvas = new OffscreenCanvas(SIZE.width, SIZE.height);
  const ctx = canvas.getContext("2d") as unknown as CanvasRenderingContext2D;
  App.Renderer.render(ctx, t);
  return canvas;
}

const add = (): Layer => App.Project.addLayer("video", { mediaId: "m1", start: 0 });

/**
 * The layer is first added as an ordinary clip, so its media must be set up again once the freeze
 * fields are in place.
 */
function freeze(freezeAt: unknown): Layer {
  const layer = add();
  Object.assign(layer.data, { freeze: true, freezeAt });
  App.Project.reinitMedia("m1");
  return layer;
}

describe("a freeze frame", () => {
  // At 30 pictures a second, 0.5 s is picture 15. No time means the first picture. 2.2 s would be
  // picture 66, which lies behind the end, so the last one, 59, is held, as it is for 99 s.
  test.each([
    [undefined, 0],
    [0.5, 15],
    [41 / 30, 41],
    [2.2, 59],
    [99, 59],
  ])("at %s holds picture %s for any length, without sound or limit", async (at, expected) => {
    const layer = freeze(at);
    layer.dur = 30;
    await App.layerType(layer)?.whenReady?.(layer);
    expect([frame(0), frame(29)].map(numberIn)).toEqual([expected, expected]);
    expect([App.layerMedia(layer), App.layerType(layer)?.mediaDuration?.(layer)]).toEqual([null, 0]);
  });

  test("that couldn't be read is read again as soon as it is shown or waited for", async () => {
    vi.spyOn(console, "warn").mockReturnValue();
    // Kept so that the real function can be put back in the middle of the test.
    const { open } = App.VideoDecodeSource;
    const opened = vi.spyOn(App.VideoDecodeSource, "open").mockResolvedValue(null);
    // Together with the mock above, this makes reading the picture fail for both layers, while
    // `whenReady` must still resolve.
    const failing = vi.spyOn(globalThis, "createImageBitmap").mockRejectedValue(new Error("hết bộ nhớ"));
    const [seen, awaited] = [freeze(0.5), freeze(1)];
    await App.layerType(awaited)?.whenReady?.(awaited);
    expect([seen, awaited].map(({ rt }) => rt.freezeReady?.())).toEqual([false, false]);
    failing.mockRestore();
    opened.mockImplementation(open);
    await App.layerType(awaited)?.whenReady?.(awaited);
    expect(awaited.rt.freezeReady?.()).toBe(true);
    // Hides the second layer, so the number can only come from the first. Nobody waited for that
    // one: drawing it has to start the new attempt, and 0.5 s is picture 15.
    awaited.visible = false;
    await expect.poll(() => numberIn(frame())).toBe(15);
    vi.restoreAllMocks();
  });
});

test("a clip keeps its picture while it seeks, and shows an export's own frame as long as it lasts", async () => {
  const layer = add();
  expect(layer.dur).toBeCloseTo(COUNTER.seconds, 1);
  const goTo = (t: number) => {
    App.state.time = t;
    App.Engine.syncMedia(false);
  };
  // Goes to the time again on each attempt, since the element may need several rounds until it has
  // the picture.
  const shows = (picture: number) =>
    vi.waitFor(() => {
      goTo(picture / 30);
      expect(numberIn(frame())).toBe(picture);
    });
  await shows(31);
  goTo(0.5);
  // Makes sure that the next frame is really drawn during a seek; otherwise the check after it
  // would prove nothing.
  expect(layer.rt.video?.seeking).toBe(true);
  // The layer shows the old picture 31 or already the new picture 15. The lowest four bits of both are 1; an empty
  // frame would be black and read as 0.
  expect(numberIn(frame()) & 15).toBe(15);
  await shows(15);

  // A black picture reads as 0, which can't be confused with the element's picture 15.
  const black = new OffscreenCanvas(2, 2);
  black.getContext("2d")?.fillRect(0, 0, 2, 2);
  const decoded = new VideoFrame(black, { timestamp: 0 });
  layer.rt.exportFrame = { whole: decoded, drawnOn: () => decoded };
  const release = App.Engine.holdExport();
  expect(numberIn(frame())).toBe(0);
  // A closed frame can't be drawn any more, so the layer has to fall back to its video element
  // although the export is still held.
  decoded.close();
  expect(numberIn(frame())).toBe(15);
  release();
});

test("a composition that is not on show gives its finished frame, and the one on show keeps its own", async () => {
  const layer = add();
  const hidden = App.Project.createComp({ ...SIZE, fps: 30 });
  App.Project.getCompData(hidden)!.layers.push(App.Project._cloneLayer(layer));
  // The hidden composition now holds a copy of the clip and, from second 1 on, the composition on
  // show as a layer.
  App.Project.withComp(hidden, () => App.Project.addLayer("comp", { compId: "C1", start: 1 }));
  App.Engine.seek(0.2);
  const frames = [];
  for (const picture of [7, 45, 20]) {
    frames.push(numberIn((await App.FrameStep.frameOf(hidden, picture / 30))!));
  }
  // Picture 45 is at 1.5 s, where the nested composition covers the clip. It began at 1 s, so it
  // is at 0.5 s and shows 15. Pictures 7 and 20 come before it starts.
  expect(frames).toEqual([7, 15, 20]);
  await App.FrameStep.settle();
  // The composition on show still stands at 0.2 s, which is picture 6, whatever was drawn for the
  // hidden one.
  expect(numberIn(frame(0.2))).toBe(6);
  expect(await App.FrameStep.frameOf("C99", 0)).toBeNull();
});

/** Waits until the layer shows the expected picture at a frame. */
async function shownAt(frameNumber: number, expected: number): Promise<void> {
  App.state.time = frameNumber / 30;
  await vi.waitFor(() => {
    App.Engine.syncMedia(false);
    expect(numberIn(frame(App.state.time))).toBe(expected);
  });
}

/**
 * Replaces the toast with one that does nothing, which tests can spy on afterwards. With
 * `srcOffset` at 0, a time in the layer is the same time in the film.
 */
async function addFilm(film: Blob): Promise<Layer> {
  App.UI.toast = () => {};
  const [item] = await App.Media.importFiles([new File([film], "b.mp4")]);
  const layer = App.Project.addLayer("video", { mediaId: item!.id, start: 0 });
  layer.srcOffset = 0;
  return layer;
}

test("a film in fragments shows the pictures right behind its key frames, which browsers miss, and the last", async () => {
  const layer = await addFilm(await (await fetch(fragmentsUrl)).blob());
  expect(layer.dur).toBeCloseTo(150 / 30);
  // Picture 149 is expected at frame 151, about 5.03 s, which is behind the clip's natural end at
  // 5 s.
  layer.dur = 6;
  // The pictures of this file are shown two frames late. Picture 48 is a keyframe.
  for (const picture of [149, 44, 45, 46, 48, 20]) await shownAt(picture + 2, picture);
});

test("a film whose sound begins later shows its pictures from the start, at rest and while it plays", async () => {
  const layer = await addFilm(await remux(COUNTER.url, { format: new MkvOutputFormat(), soundDelay: 1 }));
  for (const picture of [45, 14, 7, 0]) await shownAt(picture, picture);
  App.Engine.start();
  App.Engine.seek(0);
  await shownAt(0, 0);
  const early: number[] = [];
  App.Engine.play();
  // Polled during playback: collects pictures that run ahead of the clock and reports whether the
  // element has begun to play. At 0.5 s, for example, any picture above 20 counts as too early.
  const begins = () => {
    const { time } = App.state;
    const picture = numberIn(frame(time));
    if (picture > time * 30 + 5) early.push(picture);
    return !layer.rt.video!.paused;
  };
  await expect.poll(begins, { interval: 10 }).toBe(true);
  // The element itself only starts about when the sound does, after a second. Until then the
  // pictures must come without it playing.
  expect(App.state.time).toBeGreaterThan(0.9);
  App.Engine.pause();
  expect(early).toEqual([]);
});

test("a damaged place does not end a clip", async () => {
  const film = new Uint8Array(await (await fetch(counterUrl)).arrayBuffer());
  // Each byte becomes one character, so the position in the string is also the position in the
  // file. Clearing 300 bytes halfway to the last "moov" damages the middle and leaves that box as
  // it is.
  const middle = Math.round(String.fromCharCode(...film).lastIndexOf("moov") / 2);
  film.fill(0, middle, middle + 300);
  const layer = await addFilm(new Blob([film]));
  const toast = vi.spyOn(App.UI, "toast");
  await shownAt(10, 10);
  App.state.time = 90 / 30;
  App.Engine.syncMedia(false);
  // The element has to fail first; only then do the next checks show that the clip recovers, both
  // behind the damage and before it.
  await vi.waitFor(() => expect(layer.rt.video!.error).not.toBeNull());
  await vi.waitFor(() => expect(toast.mock.calls.join()).toContain("bị hỏng một phần"));
  await shownAt(148, 148);
  await shownAt(20, 20);
});

test("an intact film in which the browser can't seek to a keyframe still shows that picture, and isn't called damaged", async () => {
  const layer = await addFilm(await (await fetch(openGopUrl)).blob());
  const toast = vi.spyOn(App.UI, "toast");
  await shownAt(10, 10);
  App.state.time = 20 / 30;
  App.Engine.syncMedia(false);
  // The element fails here just as in a damaged film, but the picture must still appear and no
  // message may be shown.
  await vi.waitFor(() => expect(layer.rt.video!.error).not.toBeNull());
  await vi.waitFor(() => expect(numberIn(frame(App.state.time))).toBe(20));
  const goTo = (picture: number) => {
    App.state.time = picture / 30;
    App.Engine.syncMedia(false);
  };
  for (const picture of [22, 21]) {
    goTo(picture);
    await vi.waitFor(() => expect(numberIn(frame(App.state.time))).toBe(picture));
  }
  // The playhead moves on while the element is still about to fail.
  await shownAt(40, 40);
  // No wait between the two jumps: the result for picture 20 must not replace that of 23 when it
  // arrives late.
  goTo(20);
  goTo(23);
  await vi.waitFor(() => expect(numberIn(frame(App.state.time))).toBe(23));
  await shownAt(40, 40);
  expect(toast).not.toHaveBeenCalled();
});

test("a film whose file can't be read any more is not drawn: it would mark every canvas as foreign", async () => {
  const layer = add();
  const { rt } = layer;
  await shownAt(10, 10);
  // Only the reported error is replaced. The element keeps its picture, so the error code alone
  // decides whether it is handed out.
  const error = vi.spyOn(rt.video!, "error", "get");
  error.mockReturnValue({ code: MediaError.MEDIA_ERR_NETWORK } as MediaError);
  expect(App.layerType(layer)?.picture?.(layer, 0)).toBeNull();
  error.mockReturnValue({ code: MediaError.MEDIA_ERR_DECODE } as MediaError);
  expect(App.layerType(layer)?.picture?.(layer, 0)).toBe(rt.video);
  error.mockRestore();
});

test("a missing film leaves a box of its size", () => {
  const layer = add();
  App.Media.get("m1")!.url = undefined;
  App.Project.reinitMedia("m1");
  expect(App.layerMedia(layer)).toBeNull();
  const ctx = frame().getContext("2d")!;
  expect([...ctx.getImageData(1, 1, 1, 1).data]).toEqual([42, 42, 42, 255]);
  // Now the media item itself is gone, so there is no size to take from it and 1280 × 720 is used.
  App.Media.reset();
  expect(App.Renderer.layerSize(layer, 0)).toEqual({ w: 1280, h: 720 });
});

// Columns are the layer's fields, the short text on the label and the bar's title. Normal speed
// gets no text, 1.999 is rounded to 2, and the notes are put in front of the existing title "A".
test.each([
  [{}, undefined, "A"],
  [{ speed: 0.25 }, "0.25x", "Tốc độ 0.25x • A"],
  [{ reverse: true }, "◀ ngược", "◀ Phát ngược • Tốc độ 1x • A"],
  [{ reverse: true, speed: 1.999 }, "◀ 2x", "◀ Phát ngược • Tốc độ 2x • A"],
  [
    { data: { freeze: true, freezeAt: 1.5 } },
    undefined,
    "❄ Dừng hình (khung 1.50s của tệp) — kéo mép để đổi độ dài • A",
  ],
])("the bar of a clip with %o", (fields, speed, title) => {
  const bar = App.util.h("div", { title: "A" }, App.util.h("span", { class: "tl-bar-label" }));
  const layer = Object.assign(add(), fields);
  App.layerType(layer)?.decorateBar?.(bar, layer, 50);
  const { dataset } = bar.firstElementChild as HTMLElement;
  expect([dataset.speed, bar.title]).toEqual([speed, title]);
});

test("under a dragged playhead a clip shows pictures on the way, and at rest that of its time", async () => {
  const file = new File([await (await fetch(counterUrl)).blob()], "dài.mp4");
  const [{ id }] = await App.Media.importFiles([file]);
  const layer = App.Project.addLayer("video", { mediaId: id, start: 0 });
  App.Project.setComp({ duration: layer.dur });
  const shown = () => App.Renderer.within({ purpose: "show" }, () => numberIn(frame(App.state.time)));
  App.Engine.start();
  App.Engine.seek(0);
  await expect.poll(() => layer.rt.video?.readyState).toBeGreaterThan(1);
  // `i` runs 0, 7, 14 and so on, and wraps round at 100, so the playhead jumps both ways. The loop
  // ends only after four different pictures; a clip that stayed on one would run into the test's
  // time limit.
  const seen = new Set<number>();
  // Seeks faster than any browser can, as a user does who drags the playhead.
  for (let i = 0; seen.size < 4; i = (i + 7) % 100) {
    App.Engine.seek((layer.dur * i) / 100);
    await new Promise((resolve) => setTimeout(resolve, 1));
    seen.add(shown());
  }
  // Stays three frames away from the end, so that the picture surely exists: a clip of 5 s gives
  // 147.
  const last = Math.floor(layer.dur * 30) - 3;
  App.Engine.seek(last / 30);
  await expect.poll(shown).toBe(last);
});
