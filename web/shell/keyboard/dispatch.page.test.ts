/*
 * Tests how keys and pointer events in the page lead to commands, through the listeners that are
 * active after `Keyboard.init`. Commands add their names to `ran`, so a test can compare both what
 * ran and in which order. The commands registered at the start serve the whole file, while `ran`,
 * the page's content and the recorder are reset around each test. Commands that a single test adds
 * aren't removed afterwards, so their keys must not disturb later tests.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { CommandDef } from "../../core/defs";
import { util } from "../../core/util";
import { typeNow } from "../../ui/focus-now";
import { finishFirst, inOrder } from "../../ui/input-order";
import { pushModal } from "../../ui/modal";
import { Keyboard } from "./api";
import "./index";

const ran: string[] = [];

const add = (id: string, shortcut: string | string[], more: Partial<CommandDef> = {}) =>
  App.registerCommand({ id, label: id, shortcut, run: () => ran.push(id), ...more });

/**
 * Sends the event to the given target, or else to the focused element, as a browser would.
 * Synthetic events type no text by themselves, so tests check `defaultPrevented` on the returned
 * event to see whether the browser would have acted.
 */
function fire(type: "keydown" | "keyup", key: string, init: KeyboardEventInit = {}, target?: Element) {
  // "k" gets the code "KeyK". Other keys use their own name as the code, so Space has the code " "
  // here. `init` can override both.
  const code = /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : key;
  const event = new KeyboardEvent(type, { key, code, bubbles: true, cancelable: true, ...init });
  (target ?? document.activeElement ?? document.body).dispatchEvent(event);
  return event;
}

/**
 * Returns the key press, not the release, because the press is where the browser's own action is
 * prevented.
 */
const press = (key: string, init?: KeyboardEventInit) => {
  const event = fire("keydown", key, init);
  fire("keyup", key, init);
  return event;
};

function focused<T extends HTMLElement>(element: T): T {
  document.body.append(element);
  element.focus();
  return element;
}

beforeAll(() => {
  localStorage.removeItem("svl.keymap.v1");
  Keyboard.init();
  add("save", "Ctrl+S");
  add("split", "K");
  add("rotate", "Alt+R");
  add("next", "Right");
  add("tool.brush", "B");
  // Has no key of its own, so it can run only as the tap of "hand" below.
  add("play", []);
  // Releasing Space calls `up`, and then runs "play" if the hold was short and was neither dragged
  // nor cancelled.
  add("hand", "Space", {
    tap: "play",
    hold: {
      down: () => ran.push("down"),
      up: (_, { moved, cancel }) => ran.push(`up${moved ? " moved" : ""}${cancel ? " cancelled" : ""}`),
    },
  });
});

beforeEach(() => {
  ran.length = 0;
});

afterEach(() => {
  document.body.replaceChildren();
  Keyboard.recorder = null;
});

test("a field keeps its keys, apart from a few and from Alt with a letter", () => {
  const box = focused(util.h("input", { type: "text" }));
  const commit = vi.fn();
  box.addEventListener("blur", commit);
  expect(press("k").defaultPrevented).toBe(false);
  expect(press(" ").defaultPrevented).toBe(false);
  press("s", { ctrlKey: true });
  expect(ran).toEqual(["save"]);
  // AltGr types characters on many keyboard layouts, so it must not count as Alt.
  press("r", { altKey: true, modifierAltGraph: true });
  expect(ran).toEqual(["save"]);
  expect(commit).not.toHaveBeenCalled();
  // Real Alt runs the command and takes the focus from the field, whose blur handler can then
  // store the value.
  press("r", { altKey: true });
  expect(ran).toEqual(["save", "rotate"]);
  expect(commit).toHaveBeenCalledOnce();
  box.focus();
  press("Escape");
  expect(document.activeElement).toBe(document.body);
});

test("a field for long texts keeps Alt with letters too, when it says so", () => {
  focused(util.h("textarea", { "data-own-alt": true }));
  press("r", { altKey: true });
  expect(ran).toEqual([]);
});

test("Alt shortcuts reach commands even from fields that keep all their keys", () => {
  // The field would stop the event, but isn't even called, so the shortcut must be handled before
  // the event reaches it.
  const typed = vi.fn((event: Event) => event.stopPropagation());
  focused(util.h("textarea", { onkeydown: typed }));
  fire("keydown", "r", { altKey: true });
  expect(ran).toEqual(["rotate"]);
  expect(typed).not.toHaveBeenCalled();
});

test("saving works from every field, saves what was typed there, and the typing can go on", () => {
  add("project.saveAs", "Ctrl+Shift+S");
  const box = focused(
    util.h("textarea", {
      value: "abc",
      onkeydown: (event: Event) => event.stopPropagation(),
      onblur: () => ran.push("typed"),
    }),
  );
  box.setSelectionRange(1, 2);
  expect(press("S", { ctrlKey: true, shiftKey: true }).defaultPrevented).toBe(true);
  // "typed" comes first: the field is left before the command runs, so that its value is stored,
  // and then gets the focus back with the same selection.
  expect([ran, document.activeElement]).toEqual([["typed", "project.saveAs"], box]);
  expect([box.selectionStart, box.selectionEnd]).toEqual([1, 2]);
});

test("the key of a disabled command runs it only if it tells what is missing", () => {
  add("silent", "F7", { enabled: () => false });
  // With `explains`, a disabled command still runs, so that it can say what is missing.
  add("telling", "F8", { enabled: () => false, explains: true });
  for (const key of ["F7", "F8"]) press(key);
  expect(ran).toEqual(["telling"]);
});

test.each([
  ["button", () => util.h("button")],
  ["slider", () => util.h("input", { type: "range" })],
  ["check box", () => util.h("input", { type: "checkbox" })],
  ["list", () => util.h("select")],
])("a focused %s does not take Space", (_, make) => {
  const control = focused<HTMLElement>(make());
  const click = vi.fn();
  control.addEventListener("click", click);
  expect(press(" ").defaultPrevented).toBe(true);
  expect(ran).toEqual(["down", "up", "play"]);
  expect(document.activeElement).toBe(document.body);
  expect(click).not.toHaveBeenCalled();
});

/**
 * `buttons` is 1 while the main button is down and 0 if none is.
 */
const move = (x: number, buttons: number) =>
  document.body.dispatchEvent(
    new PointerEvent("pointermove", { clientX: x, clientY: 0, buttons, bubbles: true }),
  );

test("a hold that was dragged or cancelled is no tap", () => {
  move(10, 0);
  fire("keydown", " ");
  // A repeated press must not begin a second hold, so "down" is expected only once for this key.
  fire("keydown", " ", { repeat: true });
  expect(Keyboard.holding("hand")).toBe(true);
  // The hold began at x = 10. Neither 2 pixels with the button down nor 80 pixels without a button
  // count as a drag.
  move(12, 1);
  move(90, 0);
  expect(Keyboard.held?.moved).toBe(false);
  // 4 pixels with the button down do count, so the release gives "up moved" and no "play".
  move(14, 1);
  fire("keyup", " ");
  fire("keydown", " ");
  // Losing the window's focus cancels the hold, and the release after it has no further effect.
  window.dispatchEvent(new FocusEvent("blur"));
  fire("keyup", " ");
  fire("keydown", " ");
  // The key was released while another window had the focus, so the page has not seen the release.
  fire("keydown", " ");
  // The release doesn't name its key, so it can be matched only by its code. It still counts as a
  // tap, which adds "up" and "play".
  fire("keyup", "Unidentified", { code: " " });
  expect(ran).toEqual([
    "down",
    "up moved",
    "down",
    "up cancelled",
    "down",
    "up cancelled",
    "down",
    "up",
    "play",
  ]);
  expect(Keyboard.held).toBeNull();
});

test("a hold that lasted is no tap, and a failing one still ends", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const now = vi.spyOn(util, "inputTime").mockReturnValue(1000);
  fire("keydown", " ");
  // A hold of exactly `TAP_MS` is already too long for a tap, so "play" doesn't run.
  now.mockReturnValue(1000 + Keyboard.TAP_MS);
  fire("keyup", " ");
  expect(ran).toEqual(["down", "up"]);
  const broken = () => {
    throw new Error("broken");
  };
  // Both functions throw. Each error is logged, and the hold must end nevertheless, or the key
  // would count as held from then on.
  add("peek", "Q", { hold: { down: broken, up: broken } });
  press("q");
  expect(log.mock.calls.map(([tag]) => tag)).toEqual(["[hold peek]", "[hold peek]"]);
  expect(Keyboard.held).toBeNull();
  vi.restoreAllMocks();
});

test("a held key chooses a tool, deletes and cuts only once, a held arrow goes on", () => {
  add("delete", "Delete");
  add("cut", "Ctrl+X");
  // One press and two repeats. The repeats of the first three keys are still kept from the
  // browser, although their commands run only once.
  for (const repeat of [false, true, true]) {
    expect(fire("keydown", "b", { repeat }).defaultPrevented).toBe(true);
    expect(fire("keydown", "Delete", { repeat }).defaultPrevented).toBe(true);
    expect(fire("keydown", "x", { repeat, ctrlKey: true }).defaultPrevented).toBe(true);
    fire("keydown", "ArrowRight", { repeat });
  }
  expect(ran).toEqual(["tool.brush", "delete", "cut", "next", "next", "next"]);
});

test("Esc asks the unfinished work in order and ends with the first that takes it", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  let drawing = true;
  add("deselect", "Esc");
  const fail = () => {
    throw new Error("broken");
  };
  // Added in the order 30, 10, 5, but run as 5, 10, 30. `push` returns the new length, so the
  // comparison with 0 makes a handler report that it took the key.
  const stops = [
    Keyboard.onEscape(() => ran.push("selection") > 0, { id: "selection", order: 30 }),
    Keyboard.onEscape(() => drawing && ran.push("pen") > 0, { id: "pen", order: 10 }),
    Keyboard.onEscape(fail, { id: "broken", order: 5 }),
  ];
  // The handler that throws is logged and passed over, then "pen" takes the key, so "selection"
  // isn't asked.
  expect(press("Escape").defaultPrevented).toBe(true);
  drawing = false;
  press("Escape");
  for (const stop of stops) stop();
  // With the handlers removed, Escape reaches the command that has it as its shortcut.
  press("Escape");
  expect(ran).toEqual(["pen", "selection", "deselect"]);
  expect(log).toHaveBeenCalledTimes(2);
  log.mockRestore();
});

test("an open dialog blocks every command, yet the browser does not open or save pages", () => {
  // An element with this class is enough to count as an open dialog.
  document.body.append(util.h("div", { class: "dlg-overlay" }));
  press("k");
  press(" ");
  press("r", { altKey: true });
  expect(press("s", { ctrlKey: true }).defaultPrevented).toBe(true);
  // Copying must go on working in dialogs, so this key is left to the browser.
  expect(press("c", { ctrlKey: true }).defaultPrevented).toBe(false);
  expect(ran).toEqual([]);
});

test("a screen that covers the editor takes the shortcuts that it names, and no others", () => {
  const el = util.h("div", { class: "dlg-overlay" });
  document.body.append(el);
  // The shortcuts are listed by command id: Ctrl+S belongs to "save", so it runs the function
  // given here and not the command.
  const close = pushModal({ el, shortcuts: { save: () => ran.push("save here") } });
  expect([press("s", { ctrlKey: true }).defaultPrevented, press("k").defaultPrevented]).toEqual([
    true,
    false,
  ]);
  close();
  expect(ran).toEqual(["save here"]);
});

test("no key leads to the previous page, and text fields keep Backspace", () => {
  const kept = () =>
    [press("ArrowLeft", { altKey: true }), press("BrowserBack"), press("Backspace")].map(
      (event) => event.defaultPrevented,
    );
  expect(kept()).toEqual([true, true, true]);
  focused(util.h("input", { type: "text" }));
  expect(kept()).toEqual([true, true, false]);
});

test("the recorder sees a key before dialogs, fields and commands", () => {
  const dialog = vi.fn();
  // Capturing listeners on the document run before those of the elements inside it, so the
  // recorder must act even earlier.
  document.addEventListener("keydown", dialog, { capture: true, once: true });
  Keyboard.recorder = (event) => event.key === "Escape";
  expect(press("Escape").defaultPrevented).toBe(true);
  expect(dialog).not.toHaveBeenCalled();
  // The recorder returns false for this key, which then takes its usual way to the dialog's
  // listener and the command.
  press("k");
  expect(dialog).toHaveBeenCalledOnce();
  expect(ran).toEqual(["split"]);
});

const down = (target: Element) => target.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));

test.each(["input", "select"] as const)("a press outside the %s in use ends its use", (tag) => {
  // Elements with this attribute can be pressed without ending the use of the field.
  const keeps = document.body.appendChild(util.h("div", { "data-keepfocus": true }));
  const canvas = document.body.appendChild(util.h("canvas"));
  const box = focused(util.h(tag));
  down(box);
  down(keeps);
  expect(document.activeElement).toBe(box);
  down(canvas);
  expect(document.activeElement).toBe(document.body);
});

test("whoever drops something elsewhere has finished typing, also beside a list", () => {
  const [box, list] = [focused(util.h("input")), document.body.appendChild(util.h("select"))];
  const drop = (target: Element) => target.dispatchEvent(new DragEvent("drop", { bubbles: true }));
  // A drop into the field itself doesn't end the typing there.
  drop(box);
  expect(document.activeElement).toBe(box);
  drop(list);
  expect(document.activeElement).toBe(document.body);
});

test("shortcuts work again after a choice with the mouse; a choice by keyboard keeps the focus", () => {
  const box = focused(util.h("input", { type: "checkbox" }));
  // A click without a pointer press before it, as when the keyboard triggers it, so the focus
  // stays.
  box.click();
  expect(document.activeElement).toBe(box);
  down(box);
  box.click();
  press("k");
  expect(ran).toEqual(["split"]);
});

/**
 * Fires the events that a Vietnamese input method sends in place of keys. They have no key code, and sometimes no
 * letter.
 */
const send = (...letters: string[]) => {
  for (const key of letters)
    fire("keydown", key, { code: /^[BA]/.test(key) ? key : "", shiftKey: key === "ArrowLeft" });
};

/**
 * Waits longer than Backspace is held back, so a deletion that was wrongly planned would have run
 * by then.
 */
const later = () => new Promise((done) => setTimeout(done, 60));

test.each([
  ["a mark on the letter before", ["Backspace", "á"]],
  ["a mark that the browser does not name", ["Backspace", "Unidentified"]],
  ["a mark in the middle of a word", ["Backspace", "Backspace", "ẽ", "k"]],
  ["a word that is none after all", ["Backspace", "k", "k"]],
  ["a mark over a letter that it has selected", ["ArrowLeft", "á"]],
])("a typing program deletes nothing and runs nothing by %s; the key it took away acts", async (_, sent) => {
  // Gives commands to the keys that the typing program sends, so that a mistaken reaction would
  // show up in `ran`.
  add("erase", ["Delete", "Backspace"]);
  add("back", "Shift+Left");
  add("turn", "W");
  send(...sent);
  await later();
  expect(ran).toEqual([]);
  // The page saw no press of W, as the typing program took it, so the release runs the command.
  // The second release must not run it again.
  fire("keyup", "w");
  fire("keyup", "w");
  expect(ran).toEqual(["turn"]);
});

test("keys that wait for earlier input go into the text field that this input has opened", async () => {
  let done = () => {};
  // Holds back all later input until `done` is called.
  finishFirst(new Promise<void>((finished) => (done = finished)));
  const area = util.h("textarea", { value: "Chữ" });
  // Waits in the same queue, so the text field doesn't exist yet when the keys below are pressed.
  inOrder(() => {
    document.body.append(area);
    typeNow(area);
  });
  for (const key of ["k", "b", "k", "Backspace", "Enter", "á"]) press(key);
  done();
  // The first letter replaces the old text: "k", "kb", "kbk", then Backspace gives "kb", Enter
  // adds a line break and "á" follows.
  await vi.waitFor(() => expect(area.value).toBe("kb\ná"));
  expect(ran).toEqual([]);
});

test("keys that wait for earlier input don't go into a text field that the user enters after them", async () => {
  let done = () => {};
  finishFirst(new Promise<void>((finished) => (done = finished)));
  // No text field was open or about to be opened by waiting input at this press, so the key stays
  // a shortcut, whatever gets the focus later.
  press("k");
  const area = focused(util.h("textarea"));
  done();
  await vi.waitFor(() => expect(ran).toEqual(["split"]));
  expect(area.value).toBe("");
});

test("W alone may come as another letter, and acts once", () => {
  add("turn", "W");
  // Without a code, this letter can't be traced to W, so the command runs only on the release of
  // W.
  send("ư");
  fire("keyup", "w");
  // Here the code names the key, so the command runs at once and its release adds nothing.
  // Together with the first pair, that makes two runs.
  fire("keydown", "ư", { code: "KeyW" });
  fire("keyup", "ư", { code: "KeyW" });
  expect(ran).toEqual(["turn", "turn"]);
});

test("Backspace deletes after a moment, and before whatever the user does next; Delete at once", async () => {
  add("erase", ["Delete", "Backspace"]);
  press("Delete");
  expect(ran).toEqual(["erase"]);
  // Backspace may be the start of a typing program's correction, so it doesn't act at once as
  // Delete does.
  press("Backspace");
  expect(ran).toEqual(["erase"]);
  await later();
  press("Backspace");
  // The next key first completes the waiting deletion, so "erase" comes before "split". The
  // pointer press below does the same for the last Backspace.
  press("k");
  press("Backspace");
  down(document.body);
  expect(ran).toEqual(["erase", "erase", "erase", "split", "erase"]);
  await later();
  // The deletions that were brought forward must not run again when their delay is over.
  expect(ran.length).toBe(5);
});
