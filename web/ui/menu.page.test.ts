/*
 * Drives real menus with mouse movements and clicks in a browser page. The first test follows the
 * pointer from a row into its submenu and back, and reads from the visible labels which submenu is
 * open. The second counts the events that reach a button below an open menu. Both go through `UI`,
 * which the import of the index fills, and the cleanup must return timers, menus and page to their
 * initial state.
 */
import { afterEach, expect, test, vi } from "vitest";
import ".";
import { middleOf, mouse } from "../../tests/page-mouse";
import { UI } from "./api";

afterEach(() => {
  // The second test needs real timers: the menu stops hiding events in a `setTimeout`, which would
  // never fire on a fake clock that nobody advances.
  vi.useRealTimers();
  // Emptying the body alone would leave the menu's listeners on the document and its entry in the
  // list of open menus.
  UI.closeMenus();
  document.body.replaceChildren();
});

const labels = () => [...document.querySelectorAll(".menu-sub .mi-label")].map((el) => el.textContent);

test("a submenu waits for a pointer that heads for it across other rows, and gives way to one that does not", async () => {
  const sub = (name: string) => ({
    label: name,
    submenu: ["1", "2", "3", "4"].map((n) => ({ label: name + n })),
  });
  // The menu's delay runs on fake timers, because a busy computer may need longer than that between two mouse
  // movements.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  UI.popupMenu([sub("a"), sub("b"), sub("c"), { label: "d" }], 20, 20);
  const rows = [...document.querySelectorAll(".menu-popup:not(.menu-sub) .menu-item")].map((row) =>
    row.getBoundingClientRect(),
  );
  const [first, second] = rows as [DOMRect, DOMRect];
  // No submenu is open yet, so there is nothing to aim at and the first row opens its own at once.
  await mouse.move({ x: first.x + 20, y: first.y + 10 });
  expect(labels()).toEqual(["a1", "a2", "a3", "a4"]);
  // These two movements cross the second row but lead right, towards the open submenu, so opening
  // "b" has to wait.
  await mouse.move({ x: first.right - 60, y: second.y + 6 });
  await mouse.move({ x: first.right - 20, y: second.y + 20 });
  expect(labels()[0]).toBe("a1");
  const aim = document.querySelector(".menu-sub .menu-item:nth-child(2)")!.getBoundingClientRect();
  await mouse.move({ x: aim.x + 20, y: aim.y + 10 });
  // Longer than the wait of 300 ms. Entering the submenu must have dropped the waiting action, or
  // "b" would open now.
  vi.advanceTimersByTime(400);
  expect(labels()[0]).toBe("a1");
  await mouse.move({ x: first.x + 40, y: first.y + 10 });
  // Two pixels to the left lead away from the submenu, so the second row reacts without any time
  // passing on the fake clock.
  await mouse.move({ x: first.x + 38, y: second.y + 10 });
  expect(labels()[0]).toBe("b1");
});

test("the press that closes a menu does nothing else", async () => {
  const run = vi.fn();
  document.body.innerHTML = `<button id="below" style="position:fixed;left:300px;top:300px">x</button>`;
  const below = document.querySelector<HTMLElement>("#below")!;
  // Both events are counted, because hiding only the press would still let the click through.
  for (const type of ["pointerdown", "click"]) below.addEventListener(type, run);
  UI.popupMenu([{ label: "Một" }], 0, 0);
  await mouse.click(middleOf("#below"));
  expect([document.querySelectorAll(".menu-popup").length, run.mock.calls.length]).toEqual([0, 0]);
  await mouse.click(middleOf("#below"));
  // One `pointerdown` and one `click`. This shows that only the closing press was hidden and that
  // the page reacts normally afterwards.
  expect(run).toHaveBeenCalledTimes(2);
});
