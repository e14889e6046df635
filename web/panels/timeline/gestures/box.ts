import { util } from "../../../core/util";
import { type DragEnding, followPointer } from "../../../ui/drag";
import type { TimelineView } from "../api";

/** Rectangle in client pixels. */
export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Callbacks for drawing a selection rectangle with the pointer. */
export interface BoxFollower {
  /** Whether the pointer has moved far enough from the press (in pixels) to start the rectangle. */
  begins(dx: number, dy: number): boolean;
  /** Called whenever the size of the selection rectangle has changed. */
  move(box: Box): void;
  end(how: DragEnding, moved: boolean): void;
  /** Whether the timeline scrolls while the pointer is near one of its edges. */
  scrolls?: boolean;
}

const SCROLL_INTERVAL_MS = 30;
const SCROLL_ZONE = 28;
/**
 * Height in pixels of the zone at the upper edge in which the pointer scrolls the view. The ruler covers a part of
 * this zone.
 */
const TOP_SCROLL_ZONE = 54;
const MAX_SCROLL_STEP = 24;
/** If the pointer is more than this many pixels left of the timeline, the timeline no longer scrolls. */
const MAX_LEFT_DISTANCE = 400;

/**
 * Returns the pixels to scroll in one step. The farther the pointer is beyond the edge, the faster the view scrolls.
 */
const scrollSpeed = (beyond: number): number => Math.min(MAX_SCROLL_STEP, beyond / 2 + 3);

/**
 * Returns by how many pixels the timeline scrolls in one step while the pointer is near one of its edges.
 * `canScrollLeft` is false if the timeline is already at its left end.
 */
function scrollStep(
  { left, top, right, bottom }: Box,
  { clientX: x, clientY: y }: { clientX: number; clientY: number },
  canScrollLeft: boolean,
): { dx: number; dy: number } {
  let [dx, dy] = [0, 0];
  if (y > bottom - SCROLL_ZONE) dy = scrollSpeed(y - (bottom - SCROLL_ZONE));
  else if (y < top + TOP_SCROLL_ZONE) dy = -scrollSpeed(top + TOP_SCROLL_ZONE - y);
  if (x > right - SCROLL_ZONE) dx = scrollSpeed(x - (right - SCROLL_ZONE));
  else if (x < left + SCROLL_ZONE && canScrollLeft && x > left - MAX_LEFT_DISTANCE)
    dx = -scrollSpeed(left + SCROLL_ZONE - x);
  return { dx, dy };
}

/**
 * Returns a function that computes the rectangle from the press to the pointer. The first corner moves with the
 * content when the view scrolls.
 */
function boxFrom(tl: TimelineView, press: PointerEvent): (event: PointerEvent) => Box {
  const { scrollLeft, scrollTop } = tl.scroll;
  return ({ clientX, clientY }) => {
    const x = press.clientX - (tl.scroll.scrollLeft - scrollLeft);
    const y = press.clientY - (tl.scroll.scrollTop - scrollTop);
    return {
      left: Math.min(x, clientX),
      right: Math.max(x, clientX),
      top: Math.min(y, clientY),
      bottom: Math.max(y, clientY),
    };
  };
}

function show(tl: TimelineView, frame: HTMLElement, { left, top, right, bottom }: Box): void {
  const content = tl.inner.getBoundingClientRect();
  if (!frame.isConnected) tl.inner.append(frame);
  Object.assign(frame.style, {
    left: `${left - content.left}px`,
    top: `${top - content.top}px`,
    width: `${right - left}px`,
    height: `${bottom - top}px`,
  });
}

/** Draws a selection rectangle until the pointer is released. */
export function dragBox(tl: TimelineView, press: PointerEvent, follower: BoxFollower): void {
  const boxAt = boxFrom(tl, press);
  const frame = util.h("div", { class: "tl-marquee" });
  let timer: ReturnType<typeof setInterval> | undefined;
  let last = press;

  const update = () => {
    const box = boxAt(last);
    show(tl, frame, box);
    follower.move(box);
  };
  const scroll = () => {
    const { dx, dy } = scrollStep(tl.scroll.getBoundingClientRect(), last, tl.scroll.scrollLeft > 0);
    if (!dx && !dy) return;
    tl.scroll.scrollBy(dx, dy);
    update();
  };
  followPointer(tl.scroll, press, {
    begins: follower.begins,
    move(event) {
      last = event;
      if (follower.scrolls) timer ??= setInterval(scroll, SCROLL_INTERVAL_MS);
      update();
    },
    end(how, moved) {
      clearInterval(timer);
      frame.remove();
      follower.end(how, moved);
    },
  });
}
