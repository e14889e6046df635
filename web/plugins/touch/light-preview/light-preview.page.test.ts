/*
 * Tests the light preview together with the real engine, model and UI, which are imported for
 * their side effects. It covers the drawing scale, the unloading of hidden videos, and the memory
 * warnings. The stored level, the seek times, the last warning and `App.Touch` are shared state,
 * so they are reset before each test.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../shapes/matte";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import clipUrl from "../../../../tests/media/clip.mp4?url";
import { App } from "../../../core/app";
import { isClosedUntilUsed } from "../../../engine/loading";
import { Engine } from "../../../engine/playback/api";
import { History } from "../../../model/history/api";
import { Project } from "../../../model/project/api";
import { UI } from "../../../ui/api";
import { TouchPerf } from "../light-preview-api";

const MIB = 1_048_576;
const toast = vi.fn();
UI.toast = toast;

beforeEach(() => {
  localStorage.clear();
  Project.newProject();
  toast.mockClear();
  Object.assign(Engine, { playing: false });
  Object.assign(TouchPerf, { lastSeek: 0, prevSeek: 0, warned: 0 });
  App.Touch = undefined;
});

test("moving pictures are softer, still ones sharp; a click on the timeline is no drag", () => {
  TouchPerf.setLevel("0.5");
  expect(TouchPerf.proxyScale()).toBe(1);
  Engine.playing = true;
  expect(TouchPerf.proxyScale()).toBe(0.5);
  TouchPerf.setLevel("auto");
  // "auto" aims at a longer side of 960 pixels: 960 / 1280 is 0.75, and 960 / 2560 is 0.375,
  // rounded to 0.38. A width of 1100 is just within the limit for full resolution.
  const scales = [1920, 1280, 2560, 3840, 1100].map((width) => {
    Project.setComp({ width, height: 720 });
    return TouchPerf.proxyScale();
  });
  expect(scales).toEqual([0.5, 0.75, 0.38, 0.25, 1]);
  TouchPerf.setLevel("anything");
  expect(TouchPerf.level()).toBe("auto");
  Engine.playing = false;
  const now = performance.now();
  // With the clock stopped, the last seek was 0 ms ago, so only the distance between the two seeks
  // decides: 900 ms is a click, 100 ms is a drag.
  vi.spyOn(performance, "now").mockReturnValue(now);
  Object.assign(TouchPerf, { prevSeek: now - 900, lastSeek: now });
  expect(TouchPerf.scrubbing()).toBe(false);
  TouchPerf.prevSeek = now - 100;
  expect(TouchPerf.scrubbing()).toBe(true);
  vi.restoreAllMocks();
});

test("hidden films give their decoders back, but not those that are heard or cut others", async () => {
  const file = new File([await (await fetch(clipUrl)).blob()], "clip.mp4", { type: "video/mp4" });
  const [item] = await App.Media.importFiles([file]);
  const [silent, heard, mask] = ["silent", "heard", "mask"].map((name) => {
    const layer = Project.addMedia(item!)!;
    return Object.assign(layer, { name, visible: false, muted: name !== "heard" });
  });
  // The solid is cut out by the hidden `mask` clip, so that video must stay loaded although it is
  // muted and invisible.
  Project.addLayer("solid").matte = { src: mask!.id, mode: "alpha" };
  App.Touch = { on: true } as never;
  await vi.waitFor(() => expect(App.layerMedia(mask!)!.src).not.toBe(""));
  TouchPerf.unloadHidden();
  expect([silent, heard, mask].map((layer) => isClosedUntilUsed(App.layerMedia(layer!)!))).toEqual([
    true,
    false,
    false,
  ]);
  // Syncing alone must not reopen a video that is still hidden. Only making the layer visible
  // does.
  Engine.syncMedia(false);
  expect(isClosedUntilUsed(App.layerMedia(silent!)!)).toBe(true);
  silent!.visible = true;
  Engine.syncMedia(false);
  expect(isClosedUntilUsed(App.layerMedia(silent!)!)).toBe(false);
});

test("each size is warned of once, until it has fallen again; old undo steps go only when asked", () => {
  App.Touch = { on: true } as never;
  const estimate = vi.spyOn(TouchPerf, "estimate");
  // 800 MB warns and 900 doesn't warn again. Falling to 600 resets the warning, so the next 800
  // warns once more, and 1300 reaches the higher level.
  const sizes = [800, 900, 600, 800, 1300].map((total) => {
    estimate.mockReturnValueOnce({ total: total * MIB } as never);
    TouchPerf.check();
    return toast.mock.calls.length;
  });
  expect(sizes).toEqual([1, 1, 1, 2, 3]);
  expect(toast.mock.lastCall![0]).toContain("RẤT NẶNG (~1300 MB");
  estimate.mockRestore();
  // 30 edits and one undo leave 29 undo steps and one redo step. Passing `true` cuts them to 20
  // and 0.
  for (let i = 0; i < 30; i++) App.edit("Dời", () => Project.addLayer("solid"));
  History.undo();
  TouchPerf.freeMemory(false);
  expect([History.undoStack.length, History.redoStack.length]).toEqual([29, 1]);
  TouchPerf.freeMemory(true);
  expect([History.undoStack.length, History.redoStack.length]).toEqual([20, 0]);
  expect(TouchPerf.estimate().history).toBeGreaterThan(0);
});
