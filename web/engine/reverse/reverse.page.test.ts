/*
 * Films are captured and played in reverse with real media in a browser page, and the pictures are
 * judged by the number or the transparency read from their pixels. Most tests open a project with
 * clips of the medium "m1", wait for `VideoReverse.build` and then ask for pictures at certain
 * times. Others leave a capture unfinished and replace the film, drop it or report lost graphics.
 * Project, media and the toast mock are shared, so they are emptied before each test.
 */
import "../../model";
import "..";
import { beforeEach, expect, test, vi } from "vitest";
import { COUNTER_WITH_SOUND as COUNTER, numberIn } from "../../../tests/counter";
import clipUrl from "../../../tests/media/clip.mp4?url";
import transparentUrl from "../../../tests/media/transparent.webm?url";
import { App } from "../../core/app";
import { memoryHolders } from "../../core/memory";
import type { Layer } from "../../core/records";
import { defaultComp } from "../../model/comp";
import { newLayer } from "../../model/layer";
import { UI } from "../../ui/api";
import { VideoDecodeSource } from "../decode/api";
import { Media } from "../media/api";
import { Engine } from "../playback/api";
import { canPreview, requestPreview } from "../previews";
import { Renderer } from "../renderer/api";
import { VideoReverse } from "./api";
import { frameAt } from "./caches";

const toast = vi.fn();
UI.toast = toast;
App.registerLayerType({
  id: "video",
  mediaKind: "video",
  // A clip whose medium is gone counts as 0 seconds long.
  mediaDuration: (layer) => Media.get(layer.data.mediaId)?.duration ?? 0,
});

const film = async (url: string, name = "a.mp4") => new File([await (await fetch(url)).blob()], name);

/**
 * `fields` replaces whole properties, so a test that passes `data` must name the medium again.
 */
function reversed(id: string, fields: Partial<Layer> = {}): Layer {
  const base = newLayer(id, "video", id, [0, 0]);
  return Object.assign(base, { reverse: true, dur: COUNTER.seconds, data: { mediaId: "m1" } }, fields);
}

function open(...layers: Layer[]): void {
  App.project.replace([{ comp: { ...defaultComp(), id: "C1", fps: 30 }, layers }], "C1");
}

const cache = () => VideoReverse.cacheFor("m1");

/**
 * `t` is a time in the composition. `mediaTimeAt` turns it into the time in the film, which runs
 * backwards for these clips.
 */
async function shown(layer: Layer, t: number): Promise<number | null> {
  const picture = await VideoReverse.frameExact(layer, App.mediaTimeAt(layer, t));
  return picture && numberIn(picture);
}

// The tests rely on the first import after a reset getting the id "m1". The decoder is enabled
// again because the test that disables it doesn't do so itself.
beforeEach(async () => {
  open();
  Media.reset();
  toast.mockClear();
  VideoDecodeSource.disabled = false;
  await Media.importFiles([await film(COUNTER.url)]);
});

test.each([
  ["decoded", false],
  ["sought", true],
])("every picture of a film comes back in its place, %s", async (_, disabled) => {
  VideoDecodeSource.disabled = disabled;
  const clip = reversed("a");
  open(clip);
  expect(VideoReverse.ready(clip)).toBe(false);
  const ended = vi.fn();
  const stop = App.on("video:reverse", ended);
  expect(await VideoReverse.build(clip)).toBe(true);
  stop();
  expect(ended.mock.calls).toEqual([[{ mediaId: "m1", ready: true }]]);
  expect(VideoReverse.ready(clip)).toBe(true);
  const { duration } = Media.get("m1")!;
  for (let frame = 1; frame < 69; frame += 4) {
    // Reversed, frame 5 of a film of 2 seconds would show the time 2 - 5/30, so picture 55. The
    // small addend keeps a rounding error from giving 54. The last picture is the limit, even if
    // the duration goes beyond it.
    const expected = Math.min(COUNTER.pictures - 1, Math.floor((duration - frame / 30) * 30 + 0.000001));
    expect([frame, await shown(clip, frame / 30)]).toEqual([frame, expected]);
  }
  // Frame 0 falls on the very end of the film, where no further picture begins, so the last one
  // must appear.
  expect(await shown(clip, 0)).toBe(COUNTER.pictures - 1);
  expect(cache().bmp.size).toBeLessThanOrEqual(40);
  // A decoded picture takes 160 × 32 pixels of 4 bytes, or 20,480 bytes, on top of the captured
  // data.
  expect(VideoReverse.memory()).toBe(cache().bytes + cache().bmp.size * 160 * 32 * 4);
});

test("a transparent film stays transparent in reverse, and isn't shown by opaque previews", async () => {
  Media.reset();
  await Media.importFiles([await film(transparentUrl, "a.webm")]);
  const clip = reversed("a", { dur: 1 });
  open(clip);
  expect(await VideoReverse.build(clip)).toBe(true);
  const picture = await VideoReverse.frameExact(clip, 0.5);
  const ctx = new OffscreenCanvas(64, 48).getContext("2d")!;
  ctx.drawImage(picture!, 0, 0);
  // The canvas starts out transparent, so an alpha of 255 can only come from the picture.
  const alphaAt = (x: number) => ctx.getImageData(x, 24, 1, 1).data[3];
  expect([alphaAt(10), alphaAt(54)]).toEqual([255, 0]);
  const { url = "" } = Media.get("m1")!;
  requestPreview({}, url, 0.5);
  await expect.poll(() => canPreview(url)).toBe(false);
});

test("clips of one film share its pictures, and capture one after another", async () => {
  const [short, long, inside] = [
    reversed("a", { dur: 0.5 }),
    reversed("b", { dur: 1 }),
    reversed("c", { srcOffset: 0.3, dur: 0.4 }),
  ];
  open(short, long, inside);
  const fractions: number[] = [];
  // Not awaited, so that `prepareAll` starts while this capture is still running.
  const other = VideoReverse.build(short);
  expect(await VideoReverse.prepareAll((fraction) => fractions.push(fraction))).toBe(3);
  await other;
  expect([short, long, inside].map(VideoReverse.ready)).toEqual([true, true, true]);
  // Progress covers all three clips: halfway through the second it is (1 + 0.5) / 3 = 0.5. It must
  // never fall when the next clip begins.
  expect(fractions).toEqual([...fractions].sort((a, b) => a - b));
  // At 30 pictures per second, separate captures would take about 15 + 30 + 12 = 57 pictures. The
  // longest clip covers the other two, so sharing needs far fewer.
  expect(cache().blobs.size).toBeLessThan(40);
});

test("another film behind the same id starts anew, also in the middle of a capture", async () => {
  const clip = reversed("a", { dur: 1 });
  open(clip);
  await VideoReverse.build(clip);
  expect(await Media.relinkWith("m1", await film(clipUrl))).toBe(true);
  expect(VideoReverse.ready(clip)).toBe(false);
  // The first call of `clone` shows that the capture is under way. The spy also keeps the copies,
  // and a closed `VideoFrame` has the format null.
  const taken = vi.spyOn(VideoFrame.prototype, "clone");
  const building = VideoReverse.build(clip);
  // Checked every millisecond, since the capture might be over before a slower check notices it.
  await vi.waitFor(() => expect(taken).toHaveBeenCalled(), { interval: 1 });
  Media.reset();
  expect(await building).toBe(false);
  // A picture that isn't closed blocks the decoder.
  expect(taken.mock.results.filter(({ value }) => value.format !== null)).toEqual([]);
  expect(VideoReverse.caches.size).toBe(0);
  expect(VideoReverse.frame(clip, 1)).toBeNull();
});

test("a film that cannot be read ends the capture as a failure and blocks nothing", async () => {
  const clip = reversed("a");
  open(clip);
  Media.get("m1")!.file = new File(["không phải phim"], "a.mp4");
  expect(await VideoReverse.build(clip)).toBe(false);
  await vi.waitFor(() => expect(cache().busy).toBeNull());
  // The result counts the reversed clips, including those whose capture failed.
  expect(await VideoReverse.prepareAll()).toBe(1);
});

test("a picture close by stands in while playing, never in an export frame by frame", async () => {
  const clip = reversed("a", { dur: 1 });
  open(clip);
  await VideoReverse.build(clip);
  const exact = await VideoReverse.frameExact(clip, 1.5);
  expect(VideoReverse.frame(clip, 1.5)).toBe(exact);
  const release = Engine.holdExport();
  // 1.6 seconds is picture 48, and only picture 45 has been loaded. An export must get null rather
  // than the wrong picture.
  expect(VideoReverse.frame(clip, 1.6)).toBeNull();
  release();
  expect(VideoReverse.frame(clip, 1.6)).toBe(exact);
  await vi.waitFor(() => expect(numberIn(VideoReverse.frame(clip, 1.6)!)).toBe(48));
});

test("a user who asks for memory gets all frames back but those on show, and the films that nobody reverses", async () => {
  const clip = reversed("a", { dur: 1 });
  open(clip);
  await VideoReverse.build(clip);
  for (let frame = 1; frame < 20; frame++) await shown(clip, frame / 30);
  const time = App.mediaTimeAt(clip, 0.5);
  // Drawing the picture within `borrowing` marks it as on show, which is what protects it from
  // `free`.
  Renderer.within({ purpose: "film" }, () => Renderer.borrowing(() => VideoReverse.frame(clip, time)));
  const free = () => memoryHolders.each((holder) => holder.free?.(true));
  free();
  expect([...cache().bmp.keys()]).toEqual([frameAt(cache(), time)]);
  // Only decoded pictures were dropped. The captured ones remain, so the clip needs no new
  // capture.
  expect(VideoReverse.ready(clip)).toBe(true);
  clip.reverse = false;
  free();
  expect(VideoReverse.memory()).toBe(0);
});

test("a clip is prepared by itself soon after it was reversed", async () => {
  const clip = reversed("a");
  open(clip, reversed("frozen", { data: { mediaId: "m1", freeze: true } }));
  App.emit("project:changed", {});
  await vi.waitFor(() => expect(VideoReverse.ready(clip)).toBe(true));
  await vi.waitFor(() => expect(toast).toHaveBeenLastCalledWith("Chuẩn bị video phát ngược... 100%"));
  // A capture reports at most four times, such as at 25, 50, 75 and 100, because steps below 25
  // are left out unless they reach 100.
  const texts = toast.mock.calls.map(([text]) => Number(/(\d+)%$/.exec(text)![1]));
  expect(texts.length).toBeLessThanOrEqual(5);
  expect(texts[0]).toBeGreaterThanOrEqual(25);
});

test("frames that were being captured when the graphics process ended are captured anew", async () => {
  const clip = reversed("a");
  open(clip);
  const taken = vi.spyOn(VideoFrame.prototype, "clone");
  const building = VideoReverse.build(clip);
  await vi.waitFor(() => expect(taken).toHaveBeenCalled(), { interval: 1 });
  App.emit("graphics:lost");
  expect(await building).toBe(false);
  expect(VideoReverse.ready(clip)).toBe(false);
  // Nobody calls `build` again here. The listener for this event must find the unfinished clip and
  // capture it after its delay.
  App.emit("graphics:restored");
  await expect.poll(() => VideoReverse.ready(clip)).toBe(true);
});
