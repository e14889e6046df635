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

/** What waits while the pointer is on its way to a submenu. */
let meant: { submenu: HTMLElement; run(): void; timer: ReturnType<typeof setTimeout> } | undefined;

export function forgetAim(): void {
  clearTimeout(meant?.timer);
  meant = undefined;
}

function wait(submenu: HTMLElement, run: () => void): void {
  forgetAim();
  const timer = setTimeout(() => {
    meant = undefined;
    run();
  }, PATIENCE_MS);
  meant = { submenu, run, timer };
}

const isNearing = (to: Point, submenu: HTMLElement): boolean =>
  trail[0] !== undefined && headsFor(trail[0], to, submenu.getBoundingClientRect());

/** A slow hand gets the time that it needs: it counts anew as long as the pointer comes nearer. */
export function followAim({ clientX: x, clientY: y, timeStamp: time }: PointerEvent): void {
  if (meant && isNearing({ x, y }, meant.submenu)) wait(meant.submenu, meant.run);
  const recent = trail.filter((one) => time - one.time < TRAIL_MS);
  // Of a hand slower than that, the last place tells the direction.
  trail = [...(recent.length ? recent : trail.slice(-1)), { x, y, time }];
}

/** Runs what a row does when the pointer comes upon it; later, or never, while the pointer is on its way to `submenu`. */
export function whenMeant(event: PointerEvent, submenu: HTMLElement | undefined, run: () => void): void {
  forgetAim();
  if (submenu && isNearing({ x: event.clientX, y: event.clientY }, submenu)) wait(submenu, run);
  else run();
}
