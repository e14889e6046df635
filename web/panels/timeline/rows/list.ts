import { setChildren } from "../../../ui/children";
import type { TimelineView } from "../api";
import { seenWidth } from "../scale";

/** A line of the timeline. It lives for as long as what it stands for is listed. */
export interface Line {
  readonly el: HTMLElement;
  /** Brings the content in line with the document; called for lines in or near the visible part only. */
  draw(): void;
}

/** A timeline as its list of lines sees it. */
interface Listed extends TimelineView {
  /** The visible stretch of the tracks, in pixels from their left end, and the height of clip bars. */
  seen: { left: number; width: number; barHeight: number };
  /** Where the next render scrolls to, once the content has its new width: the view could not go there before. */
  goTo: number | null;
}

/** How far beyond the visible part content is made, so that scrolling finds it there. */
const MARGIN = 112;

/** Lines with this class keep their place and their elements, but cost the browser nothing. */
const FAR = "far";

/** The lines of a timeline from one render to the next. */
export class RowList {
  #lines = new Map<string, Line>();
  #next = new Map<string, Line>();
  #near = new Set<Line>();

  constructor(readonly tl: Listed) {}

  /** The next line: the one of the last render under that key, or a new one. */
  take<T extends Line>(key: string, make: () => T): T {
    let line = this.#lines.get(key) as T | undefined;
    if (!line) {
      line = make();
      line.el.classList.add(FAR);
    }
    this.#next.set(key, line);
    return line;
  }

  /** Shows the lines taken since the last time, then `rest`. */
  show(rest: readonly HTMLElement[]): void {
    this.#lines = this.#next;
    this.#next = new Map();
    setChildren(this.tl.rows, [...[...this.#lines.values()].map((line) => line.el), ...rest]);
    const { goTo, scroll } = this.tl;
    if (goTo !== null) scroll.scrollLeft = goTo;
    this.tl.goTo = null;
    this.drawSeen();
  }

  clear(): void {
    this.#lines.clear();
    this.tl.rows.replaceChildren();
  }

  /** Fills the lines that are in or near the visible part. */
  drawSeen(): void {
    // All are measured before the first is filled: measuring in between would lay out the page again each time.
    const barHeight = this.tl.rows.querySelector<HTMLElement>(".tl-bar")?.offsetHeight ?? 0;
    this.tl.seen = { left: this.tl.scroll.scrollLeft, width: seenWidth(this.tl), barHeight };
    const seen = new Set(this.#seen());
    for (const line of this.#near) if (!seen.has(line)) line.el.classList.add(FAR);
    for (const line of seen) {
      line.el.classList.remove(FAR);
      line.draw();
    }
    this.#near = seen;
  }

  #seen(): Line[] {
    const lines = [...this.#lines.values()];
    const { scrollTop, clientHeight } = this.tl.scroll;
    const first = firstBelow(lines, scrollTop - MARGIN);
    const end = firstBelow(lines, scrollTop + clientHeight + MARGIN);
    return lines.slice(Math.max(0, first - 1), end);
  }
}

/** Index of the first line whose top is at or below y. */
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
