/*
 * Drives a `RegionBoard` with simulated pointer and key events and checks the choice it answers
 * with. `open` shows a board and returns a function that sends pointer events at fractions of the
 * picture, which `drag` uses for a press, a move and a release. The tests then await
 * `board.choice` or read the size label.
 */
import { afterEach, expect, test } from "vitest";
import { RegionBoard } from "./region-board";

let board: RegionBoard;
// Cancelling takes the board's listeners off the window, so keys of the next test reach only its
// own board. After a choice it changes nothing, since a promise settles once.
afterEach(() => board.cancel());

/**
 * Opens the board with a picture of 800 × 400 pixels. The picture is fitted into the window, so fractions of the
 * picture differ from fractions of the window.
 */
function open(remembered: { x: number; y: number; w: number; h: number } | null = null) {
  const picture = document.createElement("canvas");
  Object.assign(picture, { width: 800, height: 400 });
  board = new RegionBoard({ picture, size: { width: 800, height: 400 }, remembered, hint: "" });
  board.open(document.body);
  const width = Math.min(innerWidth, innerHeight * 2);
  const left = (innerWidth - width) / 2;
  const top = (innerHeight - width / 2) / 2;
  return (type: string, x: number, y: number, button = 0) =>
    picture.dispatchEvent(
      new PointerEvent(type, {
        bubbles: true,
        button,
        clientX: left + x * width,
        clientY: top + (y * width) / 2,
      }),
    );
}

const key = (name: string) => window.dispatchEvent(new KeyboardEvent("keydown", { key: name }));

function drag(point: ReturnType<typeof open>, from: [number, number], to: [number, number]): void {
  point("pointerdown", ...from);
  point("pointermove", ...to);
  point("pointerup", ...to);
}

test("a drag in any direction answers with fractions of the picture, cut at its edges", async () => {
  // The end at x = -0.2 is cut to 0, so the width is 0.75 - 0 = 0.75. The drag goes upwards, so y
  // is the smaller value, 0.25.
  drag(open(), [0.75, 0.5], [-0.2, 0.25]);
  const { kind, region } = await board.choice;
  expect(kind).toBe("region");
  for (const [name, value] of Object.entries({ x: 0, y: 0.25, w: 0.75, h: 0.25 }))
    expect(region?.[name as "x"]).toBeCloseTo(value, 2);
  expect(board.el.isConnected).toBe(false);
});

test("a press without a drag replaces the remembered region and means the whole picture", async () => {
  const remembered = { x: 0.1, y: 0.1, w: 0.5, h: 0.5 };
  const point = open(remembered);
  expect(board.el.querySelector(".svl-rec-size")?.textContent).toBe("400 × 200");
  point("pointerdown", 0.5, 0.5, 2);
  expect(board.el.querySelector(".svl-rec-size")?.textContent).toBe("400 × 200");
  // The move to the same point makes width and height 0, so the release doesn't confirm and the
  // board waits for Enter.
  drag(point, [0.5, 0.5], [0.5, 0.5]);
  key("Enter");
  expect(await board.choice).toEqual({ kind: "full", region: null });

  open(remembered);
  key("Enter");
  key("Escape");
  expect(await board.choice).toEqual({ kind: "region", region: remembered });
});

test("a flat drag waits for a decision", async () => {
  // The height of about 0.003 is below the board's minimum side of 0.004, so the release doesn't
  // confirm although the pointer has moved.
  drag(open(), [0.2, 0.2], [0.4, 0.203]);
  expect(board.el.isConnected).toBe(true);
  key("Escape");
  expect((await board.choice).kind).toBe("cancel");
});

test("the size stays in sight when the selection touches the edges", () => {
  open({ x: 0.97, y: 0, w: 0.03, h: 1 });
  const { left, top, right, bottom } = board.el.querySelector(".svl-rec-size")!.getBoundingClientRect();
  expect(left).toBeGreaterThanOrEqual(0);
  expect(top).toBeGreaterThanOrEqual(0);
  expect(right).toBeLessThanOrEqual(innerWidth);
  expect(bottom).toBeLessThanOrEqual(innerHeight);
});
