import type { Lane } from "../api";
import type { Line } from "./list";
import { markChild } from "./nested";
import { inside, type Paint } from "./paint";

/** A line below a layer row, whose content another module makes. */
export class LaneLine implements Line {
  readonly el: HTMLElement;
  #lane: Lane;
  #paint!: Paint;
  #shown: string | null = null;

  constructor(lane: Lane) {
    this.#lane = lane;
    this.el = lane.make();
  }

  update(lane: Lane, paint: Paint): void {
    this.#lane = lane;
    this.#paint = paint;
    this.el.dataset.ipctx = paint.ctx;
    markChild(this.el, paint);
  }

  draw(): void {
    inside(this.#paint, () => {
      const text = this.#lane.shows?.() ?? String(this.#paint.tl.renders);
      if (text === this.#shown) return;
      this.#shown = text;
      this.#lane.fill(this.el);
      markChild(this.el, this.#paint);
    });
  }
}
