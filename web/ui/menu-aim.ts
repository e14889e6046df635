interface Point {
  x: number;
  y: number;
}

/** How long a pointer may rest on the way before the row under it counts. */
const PATIENCE_MS = 300;
/** Where the pointer was so long ago tells its direction better than the last step, which may be one pixel. */
const TRAIL_MS = 80;
/** A submenu may be missed by so much. */
const SLACK = 24;

let trail: (Point & { time: number })[] = [];
let waiting: ReturnType<typeof setTimeout> | undefined;

const cross = (a: Point, b: Point, c: Point) => (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);

function isBetween(p: Point, from: Point, top: Point, bottom: Point): boolean {
  const sides = [cross(from, top, p), cross(top, bottom, p), cross(bottom, from, p)];
  return sides.every((side) => side >= 0) || sides.every((side) => side <= 0);
}

/** Whether the pointer is on a straight way to the menu. */
export function headsFor(from: Point, to: Point, box: Pick<DOMRect, "left" | "right" | "top" | "bottom">) {
  const x = from.x < box.left ? box.left : box.right;
  if (Math.abs(x - to.x) >= Math.abs(x - from.x)) return false;
  return isBetween(to, from, { x, y: box.top - SLACK }, { x, y: box.bottom + SLACK });
}

export function followAim({ clientX: x, clientY: y, timeStamp: time }: PointerEvent): void {
  trail = [...trail.filter((one) => time - one.time < TRAIL_MS), { x, y, time }];
}

export const forgetAim = (): void => clearTimeout(waiting);

/** Runs what a row does when the pointer comes upon it; later, or never, while the pointer is on its way to `submenu`. */
export function whenMeant(event: PointerEvent, submenu: HTMLElement | undefined, run: () => void): void {
  clearTimeout(waiting);
  const to = { x: event.clientX, y: event.clientY };
  const [from] = trail;
  if (from && submenu && headsFor(from, to, submenu.getBoundingClientRect()))
    waiting = setTimeout(run, PATIENCE_MS);
  else run();
}
