import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { App } from "../../core/app";
import { util } from "../../core/util";
import "../../ui";
import { Keyboard } from "./api";
import "./index";
import "./editor";

const $ = (selector: string) => document.querySelector<HTMLElement>(selector);
const rowOf = (id: string) => $(`[data-cmd="${id}"]`);
const click = (selector: string) => $(selector)?.click();

function clickText(text: string): void {
  [...document.querySelectorAll("button")].find((button) => button.textContent === text)?.click();
}

beforeAll(() => {
  localStorage.removeItem("svl.keymap.v1");
  const add = (id: string, label: string, shortcut?: string) =>
    App.registerCommand({ id, label, shortcut, category: "Chỉnh sửa", run() {} });
  add("undo", "Hoàn tác", "Ctrl+Z");
  add("cut", "Xóa clip", "X");
  for (let i = 0; i < 60; i++) add(`more.${i}`, `Lệnh ${i}`);
  Keyboard.init();
});

beforeEach(() => {
  Keyboard.resetAll();
  App.Shortcuts.open();
});

afterEach(() => clickText("Xong"));

test("a key of another command is taken only after asking", async () => {
  click('[data-cmd="cut"] .km-key');
  await userEvent.keyboard("{Control>}z{/Control}");
  const question = $(".km-conflict");
  expect(question?.textContent).toContain('⚠ Phím Ctrl+Z đang dùng cho "Hoàn tác". ');
  // A new command redraws the list of shortcuts. The open question must stay.
  App.registerCommand({ id: "late", label: "Đến sau", run() {} });
  expect($(".km-conflict")).toBe(question);
  clickText("Hủy");
  expect(Keyboard.get("undo")).toEqual(["Ctrl+Z"]);
  click('[data-cmd="cut"] .km-key');
  await userEvent.keyboard("{Control>}z{/Control}");
  clickText("Chiếm phím");
  expect(rowOf("undo")?.textContent).toContain("(chưa gán)");
  expect(rowOf("cut")?.classList).toContain("custom");
  expect(Keyboard.get("cut")).toEqual(["Ctrl+Z"]);
  expect($(".km-status")?.textContent).toBe('Đã chuyển phím Ctrl+Z từ "Hoàn tác" sang "Xóa clip"');
});

test("Esc ends the recording, then the dialog; a modifier alone is waited out", async () => {
  click('[data-cmd="cut"] .km-tool');
  await userEvent.keyboard("{Escape}");
  expect($(".km-new")).toBeNull();
  click('[data-cmd="cut"] .km-tool');
  await userEvent.keyboard("{Shift>}k{/Shift}");
  expect(Keyboard.get("cut")).toEqual(["X", "Shift+K"]);
  await userEvent.keyboard("{Escape}");
  expect($(".km-list")).toBeNull();
  expect(Keyboard.recorder).toBeNull();
});

test("the list is searched by label and key and keeps its place", () => {
  const list = $(".km-list") as HTMLElement;
  list.scrollTop = 300;
  click('[data-cmd="more.20"] .km-tool');
  expect(list.scrollTop).toBe(300);
  const search = $(".km-search") as HTMLInputElement;
  const found = (query: string) => {
    search.value = query;
    search.dispatchEvent(new Event("input"));
    return [...list.querySelectorAll<HTMLElement>("[data-cmd]")].map((row) => row.dataset.cmd);
  };
  expect(found(" ctrl+z ")).toEqual(["undo"]);
  expect(found("XÓA")).toEqual(["cut"]);
  expect(found("@")).toEqual([]);
  expect(list.textContent).toBe("Không có lệnh nào khớp.");
});

test("a file that is no keymap changes nothing and says why", async () => {
  Keyboard.set("cut", ["Q"]);
  const chooser = $(".km-tools input[type=file]") as HTMLInputElement;
  const choose = (name: string, text: string) => {
    const files = new DataTransfer();
    files.items.add(new File([text], name));
    chooser.files = files.files;
    chooser.dispatchEvent(new Event("change"));
  };
  const says = (text: string) => vi.waitFor(() => expect($(".km-status")?.textContent).toContain(text));
  choose("a.json", "{}");
  await says("Lỗi: Tệp không phải cấu hình phím tắt của Kivrel");
  choose("b.png", "\u0089PNG");
  await says("Lỗi: nội dung tệp bị hỏng");
  expect(Keyboard.get("cut")).toEqual(["Q"]);
  choose("c.json", JSON.stringify({ format: "Selvaro-keymap", version: 3, overrides: { cut: ["W"] } }));
  await says("Đã nhập cấu hình phím tắt từ c.json");
  expect(Keyboard.get("cut")).toEqual(["W"]);
});

test("the exported file holds the user's keys", async () => {
  Keyboard.set("cut", []);
  const download = vi.spyOn(util, "download").mockResolvedValue(null);
  clickText("Xuất JSON");
  const [blob, name] = download.mock.calls[0];
  expect(name).toBe("selvaro-phim-tat.json");
  expect(JSON.parse(await blob.text())).toEqual({
    format: "Selvaro-keymap",
    version: 3,
    overrides: { cut: [] },
  });
  download.mockRestore();
});
