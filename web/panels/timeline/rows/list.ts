import { setChildren } from "../../../ui/children";
import type { TimelineView } from "../api";
import { seenWidth } from "../scale";

/**
 * A layer row of the timeline, or an extra row below it that shows, for example, keyframes. The object is kept from
 * one render to the next, so that its elements needn't be created again.
 */
export interface Line {
  readonly el: HTMLElement;
  /**
   * Updates the content of this timeline row. Called only while the row is in or near the visible part of the
   * timeline.
   */
  draw(): void;
  /** Whether the row shows something that has changed because the playhead has moved. */
  readonly isOutdated?: boolean;
}

/** The timeline that contains the rows, with some fields that only the code for the rows needs. */
interface TimelineOfRows extends TimelineView {
  /** Visible part of the tracks in pixels from their left end, and the height of clip bars. */
  seen: { left: number; width: number; barHeight: number };
  /** Scroll position to be set during the next render, when the content has its new size; null for none. */
  goTo: ScrollToOptions | null;
}

/** Pixels above and below the visible part in which content is created in advance, for scrolling. */
const MARGIN = 112;

/**
 * CSS class of timeline rows far from the visible part. They keep their size, but the browser doesn't lay out or
 * paint their content.
 */
const FAR_CLASS = "far";

/** Keeps the elements of a timeline's rows from one render to the next, so that only changed ones are built again. */
export class RowList {
  #lines = new Map<string, Line>();
  #next = new Map<string, Line>();
  #near = new Set<Line>();

  constructor(readonly tl: TimelineOfRows) {}

  /**
   * Adds the next row to the list and returns it. If the last render had a row with the same key, this row is reused.
   */
  take<T extends Line>(key: string, make: () => T): T {
    let line = this.#lines.get(key) as T | undefined;
    if (!line) {
      line = make();
      line.el.classList.add(FAR_CLASS);
    }
    this.#next.set(key, line);
    return line;
  }

  /**
   * Ends a render: shows the rows for which `take` was called during this render, then the elements in `rest`. All
   * other rows disappear.
   */
  show(rest: readonly HTMLElement[]): void {
    this.#lines = this.#next;
    this.#next = new Map();
    setChildren(this.tl.rows, [...[...this.#lines.values()].map((line) => line.el), ...rest]);
    const { goTo, scroll } = this.tl;
    if (goTo) scroll.scrollTo(goTo);
    this.tl.goTo = null;
    this.drawSeen();
  }

  /**
   * Removes all rows. The next render builds new ones: if it showed the old elements again, the browser would lay out
   * all their content at once, also far from the visible part.
   */
  clear(): void {
    this.#lines.clear();
    this.#near.clear();
    this.tl.rows.replaceChildren();
  }

  /** Whether a row in or near the visible part of the timeline must be updated, because the playhead has moved. */
  get isOutdated(): boolean {
    return [...this.#near].some((line) => line.isOutdated);
  }

  /** Updates the rows in or near the visible part of the timeline. */
  drawSeen(): void {
    // Measure all rows before changing any. If measurements and changes alternated, the browser would have to lay out
    // the page again for each row.
    const barHeight = this.tl.rows.querySelector<HTMLElement>(".tl-bar")?.offsetHeight ?? 0;
    this.tl.seen = { left: this.tl.scroll.scrollLeft, width: seenWidth(this.tl), barHeight };
    const near = new Set(this.#findNear());
    for (const line of this.#near) if (!near.has(line)) line.el.classList.add(FAR_CLASS);
    for (const line of near) {
      line.el.classList.remove(FAR_CLASS);
      line.draw();
    }
    this.#near = near;
  }

  /** Returns the rows in or near the visible part of the timeline. */
  #findNear(): Line[] {
    const lines = [...this.#lines.values()];
    const { scrollTop, clientHeight } = this.tl.scroll;
    const first = firstBelow(lines, scrollTop - MARGIN);
    const end = firstBelow(lines, scrollTop + clientHeight + MARGIN);
    return lines.slice(Math.max(0, first - 1), end);
  }
}

/** Returns the index of the first timeline row whose top edge is at or below `y`. */
function firstBelow(lines: readonly Line[], y: number): number {
  let low = 0;
  let high = lines.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (lines[middle]!.el.offsetTop < y) low = middle + 1;
    else high = middle;
  }
  return low;
}
