interface Point {
  x: number;
  y: number;
}

/** Milliseconds the pointer may rest on its way to a submenu before the row under the pointer reacts. */
const MAX_REST_MS = 300;
/**
 * The pointer's direction is measured over this many milliseconds. A single movement may be only one pixel long,
 * which is too inexact.
 */
const TRAIL_MS = 80;
/** Pixels by which the pointer's path may miss the submenu and still count as leading to it. */
const MAX_MISS_PX = 24;

let trail: (Point & { time: number })[] = [];

const cross = (a: Point, b: Point, c: Point) => (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);

function isBetween(p: Point, from: Point, top: Point, bottom: Point): boolean {
  const sides = [cross(from, top, p), cross(top, bottom, p), cross(bottom, from, p)];
  return sides.every((side) => side >= 0) || sides.every((side) => side <= 0);
}

/**
 * The pointer has moved from `from` to `to`. Returns whether it would reach the submenu if it went on in the same
 * direction. `box` is the submenu's bounding box.
 */
export function headsFor(from: Point, to: Point, box: Pick<DOMRect, "left" | "right" | "top" | "bottom">) {
  const x = from.x < box.left ? box.left : box.right;
  if (Math.abs(x - to.x) >= Math.abs(x - from.x)) return false;
  return isBetween(to, from, { x, y: box.top - MAX_MISS_PX }, { x, y: box.bottom + MAX_MISS_PX });
}

/** The hover action of a menu row, which is delayed while the pointer is on its way to an open submenu. */
let delayedAction: { submenu: HTMLElement; run(): void; timer: ReturnType<typeof setTimeout> } | undefined;

export function forgetAim(): void {
  clearTimeout(delayedAction?.timer);
  delayedAction = undefined;
}

function wait(submenu: HTMLElement, run: () => void): void {
  forgetAim();
  const timer = setTimeout(() => {
    delayedAction = undefined;
    run();
  }, MAX_REST_MS);
  delayedAction = { submenu, run, timer };
}

const isNearing = (to: Point, submenu: HTMLElement): boolean =>
  trail[0] !== undefined && headsFor(trail[0], to, submenu.getBoundingClientRect());

/**
 * Call this for each movement of the pointer. As long as the pointer approaches an open submenu, menu rows on its way
 * don't react, and the submenu stays open.
 */
export function followAim({ clientX: x, clientY: y, timeStamp: time }: PointerEvent): void {
  if (delayedAction && isNearing({ x, y }, delayedAction.submenu))
    wait(delayedAction.submenu, delayedAction.run);
  const recent = trail.filter((one) => time - one.time < TRAIL_MS);
  // A very slow pointer leaves no recent points. Its last point then gives the direction.
  trail = [...(recent.length ? recent : trail.slice(-1)), { x, y, time }];
}

/**
 * Runs the hover action of a menu row. If the pointer is on its way to `submenu`, the action waits, and is dropped if
 * the pointer arrives there.
 */
export function whenMeant(event: PointerEvent, submenu: HTMLElement | undefined, run: () => void): void {
  forgetAim();
  if (submenu && isNearing({ x: event.clientX, y: event.clientY }, submenu)) wait(submenu, run);
  else run();
}
