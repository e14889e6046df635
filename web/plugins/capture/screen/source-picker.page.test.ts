/*
 * Opens the source picker through `Recorder` and checks its list, its heading and its answer. The
 * dialog is in the page as soon as `open` returns, so the tests read and click it at once and
 * await the promise only afterwards.
 */
import { afterEach, expect, test } from "vitest";
import type { CaptureSource } from "../../../../main/bridge-types";
import { Recorder } from "../screen-api";
import ".";

const source = (id: string, name: string, more: Partial<CaptureSource> = {}): CaptureSource => ({
  ...{ id, name, display_id: "", own: false, thumbnail: "", appIcon: "" },
  kind: id.startsWith("screen:") ? "screen" : "window",
  ...more,
});

/**
 * The program's own window is recognised only by its title here, since `own` is false and `ownId`
 * is empty. "Kivrelia" doesn't count, because a letter follows "Kivrel".
 */
const SOURCES = [
  source("w1", "Ốc"),
  source("w2", "Kivrel — Phim"),
  source("screen:1", "Màn hình 1", { display_id: "7" }),
  source("w3", "Ảnh"),
  source("w4", "Kivrelia"),
  source("w5", "Bản đồ"),
];

const open = (sources = SOURCES) =>
  Recorder.showSourcePicker({ id: "r1", sources, audioRequested: false, ownId: "" });
const box = () => document.querySelector<HTMLElement>(".svl-src-overlay")!;
const names = () => [...box().querySelectorAll(".svl-src-sec, .svl-src-name")].map((one) => one.textContent);

afterEach(() => {
  // The mode lives on the shared `Recorder`, so a leftover "shot" would change the heading in the
  // next test.
  Recorder._pendingMode = null;
});

test("sources stand in Vietnamese order, screens first; the program's own windows can be left out", async () => {
  Recorder._pendingMode = "shot";
  const answer = open();
  const own = "Kivrel — Phim (cửa sổ ứng dụng này)";
  // Sorting by character codes would put "Ảnh" and "Ốc" after "Kivrelia". Vietnamese collation
  // places them at A and O.
  const all = ["Màn hình", "Màn hình 1", "Cửa sổ", "Ảnh", "Bản đồ", own, "Kivrelia", "Ốc"];
  expect(names()).toEqual(all);
  expect(box().querySelector("h2")?.textContent).toBe("Chọn màn hình / cửa sổ để chụp");
  const hide = box().querySelector("input")!;
  hide.click();
  expect(names()).toEqual(all.filter((name) => name !== own));
  hide.click();
  expect(names()).toEqual(all);
  box().querySelector<HTMLElement>('[data-sid="screen:1"]')!.click();
  expect(await answer).toEqual({ id: "r1", sourceId: "screen:1" });
  expect(Recorder._lastPick).toEqual({
    sourceId: "screen:1",
    display_id: "7",
    kind: "screen",
    name: "Màn hình 1",
  });
});

test("Escape gives up wherever the focus is; without sources the picker says so", async () => {
  const answer = open([]);
  expect(box().textContent).toContain("Không tìm thấy màn hình / cửa sổ.");
  // The event starts at the body, outside the dialog, and still reaches the key listener on the
  // window.
  document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
  expect(await answer).toEqual({ id: "r1", canceled: true });
  expect(document.querySelector(".svl-src-overlay")).toBeNull();
});
