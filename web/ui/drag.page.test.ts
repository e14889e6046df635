/*
 * Sends synthetic pointer events to one element and checks which callbacks `followPointer` makes.
 * `follow` starts a drag with a press, `send` continues or ends it, and the callbacks write to
 * `seen`. The running drag is module state that outlives a test, so each test ends its last drag;
 * otherwise the next press would first break off the old one.
 */
import { beforeEach, expect, test } from "vitest";
import { App } from "../core/app";
import { type DragEnding, dragNumber, followPointer } from "./drag";

const holder = document.createElement("div");
document.body.append(holder);
let seen: (DragEnding | "move")[];

/**
 * `holdDrag` lets a second press of the same pointer type replace the running drag only if
 * `isPrimary` is set.
 */
const point = (type: string, more: PointerEventInit = {}) =>
  new PointerEvent(type, { bubbles: true, isPrimary: true, pointerType: "mouse", pointerId: 1, ...more });
const send = (type: string, more?: PointerEventInit) => holder.dispatchEvent(point(type, more));

function follow(more?: PointerEventInit): void {
  holder.addEventListener(
    "pointerdown",
    (press) =>
      followPointer(holder, press, {
        move: () => seen.push("move"),
        end: (how) => seen.push(how),
      }),
    { once: true },
  );
  send("pointerdown", more);
}

/**
 * Sends the event twice. The first time the layers are the same, so the drag must go on. Then the layers are
 * replaced.
 */
function exchange(event: string): void {
  App.emit(event, {});
  expect(dragNumber()).toBeGreaterThan(0);
  // The new array is as empty as the old one, but `watchLayers` compares identity, so the layers
  // count as replaced.
  App.project.comps.set("C1", { layers: [] } as never);
  App.emit(event, {});
}

beforeEach(() => {
  const layers: never[] = [];
  App.project = { openId: "C1", layers, comps: new Map([["C1", { layers }]]) } as never;
  seen = [];
});

test.each<[string, DragEnding, () => void]>([
  ["letting go", "release", () => send("pointerup")],
  ["Escape", "cancel", () => window.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }))],
  ["a browser that scrolls with the finger", "cancel", () => send("pointercancel")],
  ["a lost capture", "interrupt", () => send("lostpointercapture")],
  ["another tool, undo or another document", "interrupt", () => App.emit("drag:interrupt")],
  ["exchanged layers", "interrupt", () => exchange("comp:changed")],
  ["exchanged layers", "interrupt", () => exchange("project:changed")],
])("%s ends a drag once, as %s", (_, how, end) => {
  follow();
  send("pointermove");
  expect(dragNumber()).toBeGreaterThan(0);
  end();
  send("pointermove");
  send("pointerup");
  App.emit("drag:interrupt");
  expect([seen, dragNumber()]).toEqual([["move", how], 0]);
});

test("what the system interrupts ends where it was, also right after the press where the browser can't scroll", () => {
  follow();
  // The cancel arrives 50 pixels from the press, beyond the 30 that still count as scrolling, so
  // the changes stay.
  for (const type of ["pointermove", "pointercancel"]) send(type, { clientX: 50 });
  holder.style.touchAction = "none";
  follow();
  // A cancel at (0, 0) would mean scrolling, but `touch-action: none` rules that out.
  for (const type of ["pointermove", "pointercancel"]) send(type);
  expect(seen).toEqual(["move", "interrupt", "move", "interrupt"]);
  holder.style.touchAction = "";
});

test("a hand beside the pen begins no drag; the same pointer pressed again ends the one whose release was lost", () => {
  follow({ pointerType: "pen" });
  // `holdDrag` returns null for this touch, so nothing listens to pointer 2.
  follow({ pointerType: "touch", pointerId: 2 });
  send("pointermove", { pointerId: 2 });
  send("pointerup", { pointerId: 2 });
  expect(seen).toEqual([]);
  follow({ pointerType: "pen" });
  send("pointerup");
  expect(seen).toEqual(["interrupt", "release"]);
});
