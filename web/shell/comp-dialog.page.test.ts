/*
 * Drives the composition settings dialog in a page: the tests open it, change its controls by
 * position, press its buttons by their visible text and then read `App.project.comp`. Each test
 * starts from a new project at 12 fps, a rate that the dialog's own list lacks, and without an
 * `App.AutoFit`. A test that needs another rate or a fitting duration sets that up itself before
 * opening the dialog.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../core/app";
import "../ui";
import "../model";
import "../engine";
import "../layers";
import "./comp-dialog";

/**
 * Queried anew on each call. Index 0 is the name, 1 the quick sizes and 2 the frame rates; width
 * and height do not match, and are read through `.scrub`.
 */
const controls = () => [...document.querySelectorAll<HTMLSelectElement | HTMLInputElement>(".dlg .f-input")];

function press(label: string): void {
  [...document.querySelectorAll<HTMLElement>(".dlg button")].find((b) => b.textContent === label)?.click();
}

function choose(index: number, value: string): void {
  const list = controls()[index];
  // `refresh` skips a list that has the focus, so without this line the dialog's own reset of the
  // quick sizes would not be put to the test.
  list.focus();
  list.value = value;
  list.dispatchEvent(new Event("change"));
}

beforeEach(() => {
  App.Project.newProject();
  App.project.comp.fps = 12;
  App.AutoFit = undefined;
});

test("a quick size fills the fields and the list offers sizes again; cancelling changes nothing", () => {
  App.UI.compDialog();
  choose(1, "1080x1920");
  expect(controls()[1].value).toBe("");
  expect([...document.querySelectorAll(".scrub")].map((el) => el.textContent).slice(0, 2)).toEqual([
    "1080",
    "1920",
  ]);
  press("Hủy");
  expect(App.project.comp).toMatchObject({ width: 1920, height: 1080 });
});

test("applying is one step with the fitted duration, and keeps a rate that the list does not offer", () => {
  App.AutoFit = {
    apply(options: unknown) {
      expect(options).toEqual({ inTx: true });
      App.project.comp.duration = 6;
      return true;
    },
  } as never;
  App.UI.compDialog();
  // The text of a list joins its options: 12, the composition's own rate, then 24, 25, 30 and 60.
  // The own rate has the value "", which the dialog turns back into 12.
  expect([controls()[2].value, controls()[2].textContent]).toEqual(["", "1224253060"]);
  choose(2, "24");
  choose(2, "");
  choose(1, "1080x1920");
  press("Áp dụng");
  expect(document.querySelector(".dlg")).toBeNull();
  expect(App.project.comp).toMatchObject({ width: 1080, height: 1920, duration: 6, fps: 12, ownSize: true });
  App.History.undo();
  expect(App.project.comp).toMatchObject({ width: 1920, height: 1080, duration: 10, fps: 12 });
});

test("Enter in the name applies it", () => {
  App.UI.compDialog();
  const [name] = controls();
  name.value = "Cảnh 1";
  name.dispatchEvent(new Event("input"));
  name.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  expect([document.querySelector(".dlg"), App.project.comp.name]).toEqual([null, "Cảnh 1"]);
});

test("clips that no longer fit on one row at a lower rate are told of, and one press brings them back", () => {
  const { Project, UI } = App;
  Project.setComp({ fps: 24 });
  for (let i = 0; i < 6; i++) {
    // Each clip lasts one frame at 24 fps and starts where the previous one ends. At 12 fps a
    // frame lasts 1/12 s, twice as long, so neighbours would overlap on one row.
    const layer = Project.addLayer("solid", { start: i / 24, dur: 1 / 24 });
    layer.row = "R1";
  }
  App.Tracks.normalize();
  const rows = () => App.Tracks.rows().length;
  expect(rows()).toBe(1);
  const toast = vi.spyOn(UI, "toast");
  UI.compDialog();
  const list = controls()[2];
  // The composition runs at 24 fps here, so the list does not offer 12 by itself.
  list.append(new Option("12", "12"));
  choose(2, "12");
  press("Áp dụng");
  expect(rows()).toBeGreaterThan(1);
  const [message, , action] = toast.mock.lastCall!;
  expect(message).toContain("12 fps");
  action!.run();
  expect(rows()).toBe(1);
});
