import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import "../../ui";
import "../../engine";
import "../../model";
import "../../layers";
import { defaultComp } from "../../model/comp";
import ".";

const { Media, Project } = App;
const body = document.body.appendChild(document.createElement("div"));
const toast = vi.spyOn(App.UI, "toast").mockImplementation(() => {});
const importing = vi.fn();
App.registerCommand({ id: "project.import", label: "Nhập", run: importing });
openProject();
App.reg.panels.get("project")!.create(body, App, null);

function openProject(): void {
  const data = (id: string, name: string) => ({ comp: { ...defaultComp(), id, name }, layers: [] });
  App.project.replace([data("C1", "Chính"), data("C2", "Phụ")], "C1");
  App.project.rootId = "C1";
  App.project.nav = ["C1"];
}

beforeEach(() => {
  openProject();
  App.state.time = 0;
  Media.items.clear();
  App.emit("media:changed");
  toast.mockClear();
  importing.mockClear();
});

function medium(id: string, fields: Partial<MediaItem> = {}): void {
  const item = { id, name: `${id}.png`, kind: "image", width: 100, height: 50, size: 2048, ...fields };
  Media.items.set(id, item as MediaItem);
  App.emit("media:changed");
}

const rows = () => [...body.querySelectorAll<HTMLElement>(".media-item")];
const row = (text: string) => rows().find((one) => one.textContent!.includes(text))!;
const clickOn = (element: Element, selector: string) => element.querySelector<HTMLElement>(selector)!.click();

function press(on: Element, pointerType = "mouse"): boolean {
  return on.dispatchEvent(
    new PointerEvent("pointerdown", { bubbles: true, cancelable: true, pointerType, clientX: 9, clientY: 9 }),
  );
}

test("the open root can be neither added nor deleted; a used composition says so and stays", () => {
  Project.addLayer("comp", { compId: "C2" });
  Project.addLayer("comp", { compId: "C2" });
  App.emit("comps:changed");
  expect(row("Chính").textContent).toBe("Chính  (gốc)  • đang mở1920×1080 • 30 fps • 0:10 • 2 lớp");
  expect(row("Chính").querySelector("button")).toBeNull();
  expect(row("Phụ").textContent).toMatch(/0 lớp • dùng 2×$/);
  clickOn(row("Phụ"), ".mi-del");
  expect(toast).toHaveBeenCalledWith("Bố cục đang được dùng trong một lớp, hãy xóa lớp đó trước.", "error");
  expect(row("Phụ")).toBeDefined();
});

test("a deleted composition comes back by undo; those of switch layers are not listed", () => {
  clickOn(row("Phụ"), ".mi-del");
  expect(rows()).toHaveLength(1);
  App.History.undo();
  expect(rows()).toHaveLength(2);
  Project.getCompData("C2")!.comp.swOf = "L1";
  App.emit("comps:changed");
  expect([rows().length, body.querySelector(".pj-head")!.textContent]).toEqual([1, "Bố cục (1)"]);
});

test("a double press opens a composition under the root, whatever was open before", () => {
  const third = Project.createComp({ name: "Ba" });
  App.project.nav = ["C1", third];
  press(row("Phụ"));
  App.emit("media:changed");
  press(row("Phụ"));
  expect([App.project.openId, App.project.nav]).toEqual(["C2", ["C1", "C2"]]);
});

test("a group with a composition starts folded and stays as the user left it", () => {
  medium("m1", { group: "xe.kivrel", name: "xe.kivrel/bánh", svlComp: "C2" });
  medium("m2");
  medium("m3", { group: "xe.kivrel", name: "Xe của Thảo.psd/cửa" });
  const run = vi.fn();
  Media.groupActions.push({ label: "Thêm", run }, { label: "Ẩn", run, show: () => false });
  App.emit("media:changed");
  const names = () => rows().map((one) => one.querySelector(".mi-name")!.textContent);
  expect(names().slice(2)).toEqual(["m2.png"]);
  const head = () => body.querySelector<HTMLElement>(".media-group")!;
  expect(head().textContent).toBe("xe.kivrel2 mục • ảnh của bố cụcThêm");
  head().click();
  App.emit("media:changed");
  expect(names().slice(2)).toEqual(["bánh", "m2.png", "cửa"]);
  clickOn(head(), "button");
  expect(run).toHaveBeenCalledWith("xe.kivrel");
  expect(names()).toHaveLength(5);
  Media.groupActions.length = 0;
});

test("a medium is added once by a double click, also when it follows the ＋ button", () => {
  medium("m1");
  const doubleClick = () => row("m1").dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
  doubleClick();
  expect(App.project.layers).toHaveLength(1);
  clickOn(row("m1"), ".mi-add");
  doubleClick();
  expect(App.project.layers).toHaveLength(2);
});

test("two taps add once and keep the browser from acting on the second", () => {
  medium("m1");
  expect([1, 2, 3].map(() => press(row("m1"), "pen"))).toEqual([true, false, true]);
  expect(App.project.layers).toHaveLength(1);
});

test("a missing file can only be linked again or deleted", async () => {
  medium("m1", { missing: true });
  expect([row("m1").draggable, row("m1").textContent]).toEqual([
    false,
    "m1.png⚠ Thiếu tệp - hãy nhập lại cùng tênLiên kết...",
  ]);
  row("m1").dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
  press(row("m1"), "touch");
  press(row("m1"), "touch");
  expect(App.project.layers).toHaveLength(0);
  const file = new File([], "khác.png");
  App.pickFiles = async () => [file];
  const relink = vi.spyOn(Media, "relinkWith").mockResolvedValue(true);
  clickOn(row("m1"), ".btn");
  await vi.waitFor(() => expect(relink).toHaveBeenCalledWith("m1", file));
  clickOn(row("m1"), ".mi-del");
  expect(Media.list()).toHaveLength(0);
});

test("dragging names what is dragged until it ends", () => {
  const data = new DataTransfer();
  row("Phụ").dispatchEvent(new DragEvent("dragstart", { dataTransfer: data }));
  expect([App.state.dragMedia, data.getData("text/svl-media")]).toEqual(["comp:C2", "comp:C2"]);
  row("Phụ").dispatchEvent(new DragEvent("dragend"));
  expect(App.state.dragMedia).toBeNull();
});

test("a double press on the empty area asks for files within the press", () => {
  for (const place of [".pj-tools", ".pj-head", ".pj-comp", ".media-item"]) {
    press(body.querySelector(place)!);
    press(body.querySelector(place)!);
  }
  expect(importing).not.toHaveBeenCalled();
  press(body.querySelector(".pj-list")!);
  press(body.querySelector(".pj-list")!);
  expect(importing).toHaveBeenCalledOnce();
});
