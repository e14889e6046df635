import type { Lane } from "../api";
import type { Line } from "./list";
import { markChild } from "./nested";
import { type RowValues, withCompOfRows } from "./shared";

/**
 * An extra row below a layer row of the timeline, for example with the keyframes of a property. The feature that adds
 * the extra row creates its content.
 */
export class LaneLine implements Line {
  readonly el: HTMLElement;
  #lane: Lane;
  #shared!: RowValues;
  #shown: string | null = null;

  constructor(lane: Lane) {
    this.#lane = lane;
    this.el = lane.make();
  }

  update(lane: Lane, shared: RowValues): void {
    this.#lane = lane;
    this.#shared = shared;
    this.el.dataset.ipctx = shared.ctx;
    markChild(this.el, shared);
  }

  draw(): void {
    withCompOfRows(this.#shared, () => {
      const text = this.#lane.shows?.() ?? String(this.#shared.tl.renders);
      if (text === this.#shown) return;
      this.#shown = text;
      this.#lane.fill(this.el);
      markChild(this.el, this.#shared);
    });
  }
}
