import type { PanelRecord } from "./api";

interface Offset {
  x: number;
  y: number;
}

/**
 * An element forgets its scroll offsets when it leaves the page, and panel bodies leave it whenever the frame
 * around them is rebuilt. Timelines are known by panel id, so that one that is closed and opened again finds
 * its place.
 */
const timelines = new Map<string, Offset>();
const others = new WeakMap<Element, Map<Element, Offset>>();

const timelineOf = (body: Element) => body.querySelector(".tl-scroll");

function note(body: HTMLElement, scroller: Element): void {
  const offset = { x: scroller.scrollLeft, y: scroller.scrollTop };
  if (scroller === timelineOf(body)) {
    timelines.set(body.dataset["panel"] ?? "", offset);
    return;
  }
  const known = others.get(body) ?? new Map<Element, Offset>();
  others.set(body, known.set(scroller, offset));
}

export function watchScrolls(area: HTMLElement): void {
  const onScroll = ({ target }: Event) => {
    const body = target instanceof Element && target.closest<HTMLElement>(".panel-body");
    if (body) note(body, target);
  };
  area.addEventListener("scroll", onScroll, { capture: true, passive: true });
}

/** Scroll events arrive a frame late: what is on screen is read once more before the frame goes. */
export function keepScrolls(records: Iterable<PanelRecord>): void {
  for (const { wrap } of records) {
    const timeline = wrap.isConnected && !wrap.hidden && timelineOf(wrap);
    if (timeline) note(wrap, timeline);
  }
}

function put(scroller: Element | null, offset: Offset | undefined): void {
  if (!scroller || !offset) return;
  scroller.scrollLeft = offset.x;
  scroller.scrollTop = offset.y;
}

/** Only an element on screen takes offsets: call this when the body has just been shown. */
export function restoreScrolls({ wrap, id }: PanelRecord): void {
  put(timelineOf(wrap), timelines.get(id));
  const known = others.get(wrap);
  for (const [scroller, offset] of known ?? []) {
    if (wrap.contains(scroller)) put(scroller, offset);
    else known?.delete(scroller);
  }
}
