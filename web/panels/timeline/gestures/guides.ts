import { util } from "../../../core/util";
import { type TimelineView, timelineParts } from "../api";
import "./guides.css";

/** Where dropped clips would go: into a new row at client y, or into an existing row. */
export type DropPlace = { kind: "new"; y: number } | { kind: "join"; row: string };

/** Pixels between the pointer and the text beside it. */
const TEXT_DISTANCE = 12;

/** Lines, frames and texts that a gesture shows over the rows of one timeline. */
class Guides {
  readonly #line = util.h("div", { class: "tl-snapline", hidden: true });
  readonly #box = util.h("div", { class: "tl-dropbox", hidden: true });
  readonly #gap = util.h("div", { class: "tl-dropline", hidden: true });
  readonly #tip = util.h("div", { class: "tl-droptip", hidden: true });

  constructor(readonly tl: TimelineView) {
    tl.inner.append(this.#box, this.#gap, this.#line, this.#tip);
  }

  /** Shows a dashed vertical line at the time to which a dragged item has snapped; null hides the line. */
  snap(t: number | null): void {
    this.#line.hidden = t === null;
    if (t !== null) this.#line.style.left = `${this.tl.api.timeToX(t)}px`;
  }

  /**
   * Marks the row that will receive the dragged clips, or the line where a new row will open. Returns the y position
   * of the mark in the timeline's content.
   */
  drop(place: DropPlace | null): number {
    const row = place?.kind === "join" ? this.#rowRect(place.row) : undefined;
    this.#box.hidden = !row;
    this.#gap.hidden = place?.kind !== "new";
    const top =
      (row?.top ?? (place?.kind === "new" ? place.y : 0)) - this.tl.inner.getBoundingClientRect().top;
    if (row) Object.assign(this.#box.style, { top: `${top}px`, height: `${row.height}px` });
    else this.#gap.style.top = `${top - 1}px`;
    return top;
  }

  /**
   * Shows a text above a point of the timeline's content. `left` and `top` are pixels from the content's top-left
   * corner.
   */
  tip(text: string, left: number, top: number): void {
    this.#tip.hidden = false;
    this.#tip.textContent = text;
    Object.assign(this.#tip.style, { left: `${left}px`, top: `${Math.max(top, this.#tip.offsetHeight)}px` });
  }

  /** Shows a text beside the pointer. */
  say(text: string, { clientX, clientY }: { clientX: number; clientY: number }): void {
    const { left, top } = this.tl.inner.getBoundingClientRect();
    this.tip(text, clientX - left + TEXT_DISTANCE, clientY - top - TEXT_DISTANCE);
  }

  hide(): void {
    for (const guide of [this.#line, this.#box, this.#gap, this.#tip]) guide.hidden = true;
  }

  #rowRect(id: string): DOMRect | undefined {
    const row = this.tl.api.rowEls().find((el) => el.dataset["row"] === id);
    return row?.getBoundingClientRect();
  }
}

const all = new WeakMap<TimelineView, Guides>();

export const guidesOf = (tl: TimelineView): Guides => all.get(tl)!;

timelineParts.add({
  id: "guides",
  order: 10,
  attach(tl) {
    all.set(tl, new Guides(tl));
  },
});
