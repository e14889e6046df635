/*
 * Tests that presses which arrive during unfinished work are held back and then reach the tool
 * that is current by that time, complete and in order. Two tools note what they receive, and
 * pointer events are fired at a bare canvas.
 */
import "../../ui";
import "../../model";
import "../../engine";
import "../../shell";
import "../../layers";
import { expect, test } from "vitest";
import { App } from "../../core/app";
import { finishFirst } from "../../ui/input-order";
import { Viewer } from "./api";
import ".";
import { listen } from "./input";

test("a press that comes while another is still being answered waits for it, with its way and its release", async () => {
  App.Project.newProject();
  const overlay = document.createElement("canvas");
  document.body.append(overlay);
  Viewer.overlay = overlay;
  // The test checks only the noted events, so nothing needs to be drawn.
  Viewer.drawOverlay = () => {};
  listen(overlay);
  const seen: string[] = [];
  const note =
    (what: string) =>
    ({ x }: { x: number }) =>
      void seen.push(`${App.state.tool} ${what} ${Math.round(x)}`);
  for (const id of ["slow", "pen"]) {
    App.registerTool({
      id,
      onPointerDown: note("down"),
      onPointerMove: note("move"),
      onPointerUp: note("up"),
    });
  }
  const { x: left } = Viewer._mkEvent({ clientX: 0, clientY: 0 } as PointerEvent);
  const fire = (type: string, clientX: number) =>
    overlay.dispatchEvent(
      new PointerEvent(type, { pointerId: 1, isPrimary: true, clientX, clientY: 5, button: 0 }),
    );
  const stroke = (x: number) => {
    fire("pointerdown", x);
    fire("pointermove", x + 10);
    fire("pointerup", x + 10);
  };
  App.setTool("slow");
  let done = () => {};
  finishFirst(new Promise<void>((answer) => (done = answer)));
  stroke(20);
  stroke(60);
  // The promise is still open, so neither stroke may have reached a tool.
  expect(seen).toEqual([]);
  // The work that delays the presses may still change the tool. The presses then go to the new tool.
  App.state.tool = "pen";
  done();
  // A timeout runs after the promise callbacks that `done` has set off, so the delayed events have
  // been handled by then.
  await new Promise((wait) => setTimeout(wait));
  expect(seen.map((text) => text.split(" ").slice(0, 2).join(" "))).toEqual([
    "pen down",
    "pen move",
    "pen up",
    "pen down",
    "pen move",
    "pen up",
  ]);
  expect(Number.isFinite(left)).toBe(true);
  seen.length = 0;
  // No work is pending now, so this stroke must arrive at once, without waiting. It would be
  // delayed if the earlier presses were still counted.
  stroke(30);
  expect(seen).toHaveLength(3);
});
