/*
 * Drives toasts, dialogs, menus, folding and icons through real DOM events in a page, and checks
 * the elements, callbacks and stored values that result. Small helpers look up elements and
 * dispatch keys and pointer events, so that each test reads as a sequence of user actions. Time is
 * faked before each test. Afterwards the menus are closed, real time returns and the body is
 * emptied, but listeners on `document`, entries in `localStorage` and registrations in `App`
 * outlast that cleanup.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import ".";
import { App } from "../core/app";
import { UI } from "./api";
import { pushModal } from "./modal";

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  UI.closeMenus();
  // Timers that are still waiting, such as those that remove toasts, are dropped with the fake
  // clock and can't fire during a later test.
  vi.useRealTimers();
  document.body.replaceChildren();
});

const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
const texts = (selector: string) => all(selector).map((el) => el.textContent);
/**
 * Returns the event so that a test can read `defaultPrevented`, which would stay false if the
 * event weren't cancelable. The browser performs no default action for a dispatched key: Tab moves
 * the focus and Enter answers a dialog only if a listener does it.
 */
const press = (key: string, on: Element = document.body) => {
  const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true });
  on.dispatchEvent(event);
  return event;
};
/**
 * Browsers don't let `pointerenter` bubble, so neither does this helper; a listener must be on the
 * element itself to receive it.
 */
const point = (type: string, on: Element, pointerType = "mouse") =>
  on.dispatchEvent(new PointerEvent(type, { bubbles: type !== "pointerenter", pointerType }));

test("a message that only counts on takes the place of the one before", () => {
  // Both "Đang đọc" messages become the same text without their number, so 50% replaces 25%.
  // "Khác... 50%" has another text and is added. The second "Xong" replaces its equal.
  for (const text of ["Đang đọc... 25%", "Đang đọc... 50%", "Khác... 50%", "Xong", "Xong"]) UI.toast(text);
  expect(texts(".toast")).toEqual(["Đang đọc... 50%", "Khác... 50%", "Xong"]);
});

test("a message stays until it can be read", () => {
  UI.toast("Đã lưu");
  // This text has 220 characters, so it stays 220 * 45 = 9900 ms and is gone after the fade at
  // 10400 ms. The short message gets the minimum of 2200 ms and is gone at 2700 ms.
  UI.toast("Không mang theo được: ".repeat(10));
  vi.advanceTimersByTime(5000);
  expect(all(".toast")).toHaveLength(1);
  vi.advanceTimersByTime(6000);
  expect(all(".toast")).toEqual([]);
});

test("at most four toasts stand; errors stay longer; messages are never markup", () => {
  for (const text of ["1", '"a" và «b»', "3"]) UI.toast(text);
  UI.toast("<i>4</i>", "error");
  UI.toast("5", "warn");
  expect(texts(".toast")).toEqual(["“a” và “b”", "3", "<i>4</i>", "5"]);
  // The short messages end at 2200 + 500 = 2700 ms, a warning included. The error ends at 4500 +
  // 500 = 5000 ms, which the second step reaches exactly.
  vi.advanceTimersByTime(2700);
  expect(texts(".toast")).toEqual(["<i>4</i>"]);
  vi.advanceTimersByTime(2300);
  expect(all(".toast")).toEqual([]);
});

test("Escape closes plain dialogs together, the older first, but nothing below a modal one", () => {
  const closed: string[] = [];
  const open = (title: string, modal = false) =>
    UI.dialog({ title, modal, buttons: [{ label: "Đóng" }], onClose: () => closed.push(title) });
  open("a");
  const b = open("b", true);
  press("Escape");
  point("pointerdown", b.el.parentElement!);
  expect(closed).toEqual([]);
  expect(b.el.querySelector(".dlg-x")).toBeNull();
  // A button without `run` closes its dialog. The call of `close` after it must not report the
  // closing again, so "b" is in the list once.
  b.el.querySelector<HTMLElement>(".btn")!.click();
  b.close();
  open("c");
  const seen = vi.fn();
  document.body.addEventListener("keydown", seen);
  press("Escape");
  expect(closed).toEqual(["b", "a", "c"]);
  // The Escape that closes dialogs is stopped before it reaches the body. Once no dialog is left,
  // the next one passes through.
  expect(seen).not.toHaveBeenCalled();
  press("Escape");
  expect(seen).toHaveBeenCalledTimes(1);
});

test("a dialog stays while it refuses, while its button is not done, and while a number in it is typed", () => {
  const reasons: string[] = [];
  const dialog = UI.dialog({
    content: ["<b>", UI.field.number({ get: () => 1 }).el],
    buttons: [{ label: "Chờ", run() {} }],
    // `push` returns the new length, so the first three attempts are refused and the fourth is
    // allowed.
    canClose: (reason) => reasons.push(reason) > 3,
  });
  expect(dialog.body.textContent).toBe("<b>1");
  // This button's `run` never calls the `close` function it is given, so the dialog stays open and
  // `canClose` isn't even asked.
  dialog.el.querySelector<HTMLElement>(".btn")!.click();
  press("Enter", dialog.el.querySelector(".scrub")!);
  press("Escape", dialog.el.querySelector("input")!);
  expect(reasons).toEqual([]);
  press("Escape");
  point("pointerdown", dialog.el.parentElement!);
  // A press inside the dialog bubbles to the overlay but must not count as a press on it, so it
  // adds no reason.
  point("pointerdown", dialog.body);
  dialog.el.querySelector<HTMLElement>(".dlg-x")!.click();
  expect(all(".dlg")).toHaveLength(1);
  dialog.close();
  expect(reasons).toEqual(["escape", "overlay", "x", "button"]);
  expect(all(".dlg")).toHaveLength(0);
});

test("Enter on a box answers the dialog, and not the button behind that opened it", () => {
  const run = vi.fn((close: () => void) => close());
  const box = UI.field.checkbox({ get: () => true }).el;
  const { el } = UI.dialog({ content: box, buttons: [{ label: "Đổi", primary: true, run }] });
  // `run` closes the dialog while the key is still being handled. Without `preventDefault`, the
  // same Enter could press a button that has the focus by then.
  expect(press("Enter", el.querySelector("input")!).defaultPrevented).toBe(true);
  expect(run).toHaveBeenCalledTimes(1);
});

test("a question is answered yes by its second button only", async () => {
  const answers = [
    () => all(".dlg-foot .btn")[1].click(),
    () => all(".dlg-foot .btn")[0].click(),
    () => press("Escape"),
    () => all(".dlg-x")[0].click(),
    () => point("pointerdown", all(".dlg-overlay")[0]),
  ].map((answer) => {
    // Each question is answered before the next one opens, so index 0 in the selectors means the
    // current dialog.
    const asked = UI.confirm("Xóa?", "Xóa");
    answer();
    return asked;
  });
  expect(await Promise.all(answers)).toEqual([true, false, false, false, false]);
});

test("keys do not press what lies behind the top modal thing, and Tab stays inside it", () => {
  document.body.innerHTML = `<div id="app"><button>sau</button></div><div class="dlg-overlay"><input><button></div>`;
  const [behind, inside] = all("button");
  const pop = pushModal({ el: all(".dlg-overlay")[0] });
  behind.focus();
  expect(press("Enter", behind).defaultPrevented).toBe(true);
  press("Tab", behind);
  expect(document.activeElement?.tagName).toBe("INPUT");
  expect(press("a", document.activeElement!).defaultPrevented).toBe(false);
  press("Tab", inside);
  expect(document.activeElement?.tagName).toBe("INPUT");
  pop();
  expect(press("Enter", behind).defaultPrevented).toBe(false);
});

test("Escape closes the menus, and does nothing else", () => {
  const elsewhere = vi.fn();
  document.addEventListener("keydown", elsewhere);
  UI.popupMenu([{ label: "Một" }], 10, 10);
  press("Escape");
  expect([all(".menu-popup").length, elsewhere.mock.calls.length]).toEqual([0, 0]);
  press("Escape");
  expect(elsewhere).toHaveBeenCalledOnce();
  // Emptying the body doesn't remove listeners from `document`, so this one must be removed here.
  document.removeEventListener("keydown", elsewhere);
});

test("a menu stays inside the window and its submenu opens to the other side", () => {
  const entry = (label: string) => ({ label });
  const items = [entry("Một"), { label: "Hai", submenu: () => [entry("Ba")] }];
  const root = UI.popupMenu(items, innerWidth - 10, innerHeight - 10).getBoundingClientRect();
  expect(root.right).toBeCloseTo(innerWidth - 4, 0);
  expect(root.bottom).toBeCloseTo(innerHeight - 4, 0);
  const row = all(".has-sub")[0];
  point("pointerenter", row, "touch");
  expect(all(".menu-sub")).toHaveLength(0);
  point("pointerenter", row);
  const sub = all(".menu-sub")[0].getBoundingClientRect();
  // There is no room on the right, so the submenu opens to the left and overlaps its row by 2
  // pixels. A finger's `pointerenter` opened nothing before.
  expect(sub.right).toBeCloseTo(row.getBoundingClientRect().left + 2, 0);
  row.click();
  // The click on the row doesn't open a second submenu: these two are the menu and the submenu
  // that hovering opened.
  expect(all(".menu-popup")).toHaveLength(2);
  point("pointerenter", all(".menu-item")[0]);
  expect(all(".menu-popup")).toHaveLength(1);

  const long = UI.popupMenu(
    Array.from({ length: 200 }, () => entry("x")),
    5,
    300,
  );
  // 200 entries don't fit below y = 300, so the menu moves up, but no higher than 32 pixels.
  expect(long.getBoundingClientRect().top).toBe(32);
  expect(long.getBoundingClientRect().bottom).toBeLessThanOrEqual(innerHeight - 6);
  expect(all(".menu-popup")).toHaveLength(1);
});

test("a submenu with long names stays beside its row", () => {
  const submenu = [{ label: "Đoạn phim phỏng vấn ".repeat(20) }];
  // At the left edge only the right side has room; from the middle, neither side can hold 400
  // characters on one line.
  for (const x of [5, innerWidth / 2]) {
    UI.popupMenu([{ label: "Hai", submenu }], x, 5);
    const row = all(".has-sub")[0];
    point("pointerenter", row);
    const [a, b] = [row, all(".menu-sub")[0]].map((el) => el.getBoundingClientRect());
    expect(b.left >= a.right - 2 || b.right <= a.left + 2).toBe(true);
  }
  UI.closeMenus();
});

test("a menu closes before its action runs, and on a press outside unless that is on the menubar", () => {
  // The check is inside the action because afterwards the menu would be gone in either order.
  const run = vi.fn(() => expect(all(".menu-popup")).toHaveLength(0));
  document.body.innerHTML = `<div class="mb-item open">Tệp</div><p>`;
  UI.popupMenu(
    [
      { label: "Chạy", run },
      { label: "Tắt", run, enabled: () => false },
    ],
    0,
    0,
  );
  all(".menu-item.disabled")[0].click();
  point("pointerdown", all(".mb-item")[0]);
  expect(all(".menu-popup")).toHaveLength(1);
  all(".menu-item")[0].click();
  expect(run).toHaveBeenCalledTimes(1);
  expect(all(".mb-item.open")).toHaveLength(0);
  UI.popupMenu([{ separator: true }], 0, 0);
  point("pointerdown", all("p")[0]);
  expect(all(".menu-popup")).toHaveLength(0);
});

test("a command's menu entry follows the command; an unknown one is greyed out", () => {
  const run = vi.fn();
  App.registerCommand({ id: "t.run", label: "Chạy", run });
  const item = UI.commandItem("t.run", { label: "Khác" });
  item.run?.();
  expect([item.label, run.mock.calls.length]).toEqual(["Khác", 1]);
  const unknown = UI.commandItem("t.no", { label: "Khác" });
  // An unknown command shows its id, even though another label was given.
  expect([unknown.label, unknown.enabled?.()]).toEqual(["t.no", false]);
});

test("folding is remembered, also without a store, and ignores the controls in the head", () => {
  const write = vi.spyOn(Storage.prototype, "setItem");
  document.body.innerHTML = `<div><button class="own"></button><button class="card-fold"></button></div><p>`;
  const [head, body] = [all("div")[0], all("p")[0]];
  UI.collapse.bind("t", head, body, true);
  expect([head.className, body.hidden]).toEqual(["collapsed", true]);
  all(".own")[0].click();
  expect(body.hidden).toBe(true);
  all(".card-fold")[0].click();
  expect(JSON.parse(localStorage.getItem("svl.collapse.v1")!)).toEqual({ t: false });
  // With a store that refuses to write, the new state must still be kept in memory.
  write.mockImplementation(() => {
    throw new Error("full");
  });
  head.click();
  expect(UI.collapse.get("t")).toBe(true);
  write.mockRestore();
  UI.collapse.reset();
  expect([UI.collapse.all(), localStorage.getItem("svl.collapse.v1")]).toEqual([{}, null]);
});

test("icons: ready-made markup passes, an unknown name gives a circle, a later registration wins", () => {
  expect(App.icon("<svg/>", 40)).toBe("<svg/>");
  expect(App.icon("")).toBe("");
  // Every plain object inherits `constructor`, so a careless lookup would find a function instead
  // of no icon. Size 0 falls back to 16.
  expect(App.icon("constructor", 0)).toMatch(/width="16".*<circle cx="12" cy="12" r="8"\/>/);
  App.registerIcon("eye", "<path/>");
  expect(App.icon("eye", 20)).toMatch(/^<svg class="ico" width="20" height="20".*><path\/><\/svg>$/);
});
