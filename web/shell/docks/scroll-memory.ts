import type { PanelRecord } from "./api";

interface Offset {
  x: number;
  y: number;
}

/**
 * Remembered scroll positions. Browsers reset the position when an element leaves the page, which happens to panel
 * bodies at every rebuild.
 *
 * Positions of timelines are stored by panel id, so that a timeline keeps its position when it is closed and opened
 * again.
 */
const timelines = new Map<string, Offset>();
const others = new WeakMap<Element, Map<Element, Offset>>();

const timelineOf = (body: Element) => body.querySelector(".tl-scroll");

function rememberOffset(body: HTMLElement, scroller: Element): void {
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
    if (body) rememberOffset(body, target);
  };
  area.addEventListener("scroll", onScroll, { capture: true, passive: true });
}

/**
 * Stores the current position of all visible timelines. Scroll events arrive up to a frame late, so the last event
 * may be missing.
 */
export function keepScrolls(records: Iterable<PanelRecord>): void {
  for (const { wrap } of records) {
    const timeline = wrap.isConnected && !wrap.hidden && timelineOf(wrap);
    if (timeline) rememberOffset(wrap, timeline);
  }
}

function scrollToOffset(scroller: Element | null, offset: Offset | undefined): void {
  if (!scroller || !offset) return;
  scroller.scrollLeft = offset.x;
  scroller.scrollTop = offset.y;
}

/** Restores scroll positions. Call this after the panel has become visible, because hidden elements can't scroll. */
export function restoreScrolls({ wrap, id }: PanelRecord): void {
  scrollToOffset(timelineOf(wrap), timelines.get(id));
  const known = others.get(wrap);
  for (const [scroller, offset] of known ?? []) {
    if (wrap.contains(scroller)) scrollToOffset(scroller, offset);
    else known?.delete(scroller);
  }
}
