import { util } from "../../../core/util";
import { type DragEnding, followPointer } from "../../../ui/drag";
import type { TimelineView } from "../api";

/** In client pixels. */
export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export interface BoxFollower {
  begins(dx: number, dy: number): boolean;
  /** Called whenever the rectangle has changed on the content. */
  move(box: Box): void;
  end(how: DragEnding, moved: boolean): void;
  /** The view scrolls while the pointer stands at its edge. */
  scrolls?: boolean;
}

const SCROLL_MS = 30;
const EDGE = 28;
/** The ruler covers the upper end of the view. */
const TOP_EDGE = 54;
const FASTEST = 24;
/** Further left than this the pointer has gone elsewhere. */
const LEFT_REACH = 400;

/** Pixels for one step, more the further the pointer is beyond the edge. */
const pace = (beyond: number): number => Math.min(FASTEST, beyond / 2 + 3);

/** How far the view scrolls in one step with the pointer there. */
function scrollStep(
  { left, top, right, bottom }: Box,
  { clientX: x, clientY: y }: { clientX: number; clientY: number },
  scrolled: boolean,
): { dx: number; dy: number } {
  let [dx, dy] = [0, 0];
  if (y > bottom - EDGE) dy = pace(y - (bottom - EDGE));
  else if (y < top + TOP_EDGE) dy = -pace(top + TOP_EDGE - y);
  if (x > right - EDGE) dx = pace(x - (right - EDGE));
  else if (x < left + EDGE && scrolled && x > left - LEFT_REACH) dx = -pace(left + EDGE - x);
  return { dx, dy };
}

/** The rectangle from the press to the pointer; its first corner stays on the content when the view scrolls. */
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

/** Draws a rectangle from a press to the pointer until it is let go. */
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
      if (follower.scrolls) timer ??= setInterval(scroll, SCROLL_MS);
      update();
    },
    end(how, moved) {
      clearInterval(timer);
      frame.remove();
      follower.end(how, moved);
    },
  });
}
