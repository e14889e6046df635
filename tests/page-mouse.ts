import { cdp } from "vitest/browser";

type Point = { x: number; y: number };
type Button = "left" | "middle";

interface Session {
  send(method: "Input.dispatchMouseEvent", params: object): Promise<unknown>;
}

/** Sends a mouse event. The test runner may show the test page scaled down in a frame, so the point is converted. */
function send(type: string, { x, y }: Point, more: object = {}): Promise<unknown> {
  const frame = window.frameElement?.getBoundingClientRect() ?? new DOMRect(0, 0, innerWidth, innerHeight);
  const scale = frame.width / innerWidth;
  const point = { x: frame.x + x * scale, y: frame.y + y * scale };
  return (cdp() as unknown as Session).send("Input.dispatchMouseEvent", { type, ...point, ...more });
}

export function middleOf(selector: string): Point {
  const { x, y, width, height } = document.querySelector(selector)!.getBoundingClientRect();
  return { x: x + width / 2, y: y + height / 2 };
}

/**
 * Moves and presses the mouse for tests that run inside the page. The browser treats these events like a real user's,
 * so pointer capture, hover and focus work.
 */
export const mouse = {
  move: (to: Point, held = false) => send("mouseMoved", to, held ? { button: "left", buttons: 1 } : {}),
  down: (at: Point, button: Button = "left") => send("mousePressed", at, { button, clickCount: 1 }),
  up: (at: Point, button: Button = "left") => send("mouseReleased", at, { button, clickCount: 1 }),

  async click(at: Point, button: Button = "left"): Promise<void> {
    await mouse.move(at);
    await mouse.down(at, button);
    await mouse.up(at, button);
  },

  /** Presses at `from` and moves to `to` in two steps. Calls `before` just before the release. */
  async drag(from: Point, to: Point, before?: () => unknown): Promise<void> {
    await mouse.move(from);
    await mouse.down(from);
    await mouse.move({ x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 }, true);
    await mouse.move(to, true);
    await before?.();
    await mouse.up(to);
  },
};
