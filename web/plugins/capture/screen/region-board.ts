import type { CaptureRegion } from "../../../../main/bridge-types";
import { dom } from "../../../core/util/dom";
import type { Rect, RegionChoice } from "../screen-api";
import { clamp, fitBox, type Size, sizeLabel } from "./geometry";
import "./region.css";

export interface BoardOptions {
  /** Element that shows the captured picture, scaled to fit. */
  picture: HTMLElement;
  /** Size of the captured picture in pixels. */
  size: Size;
  remembered?: CaptureRegion | null;
  hint: string;
}

/**
 * Width and height of the selected region when the user has just pressed and not yet dragged, as a fraction of the
 * picture. A region of this size is too small to be captured.
 */
const PRESS_SIZE = 0.002;
const MIN_MOVE = 0.003;
const MIN_SIDE = 0.004;

/**
 * Distances in pixels for placing the label that shows the region's size. If less than `width` is left beside the
 * region, the label begins `right` pixels before the window's right edge.
 */
const LABEL_SPACE = { above: 24, below: 6, edge: 4, width: 80, right: 90 };

const { h } = dom;

const isLarge = (region: CaptureRegion | null): region is CaptureRegion =>
  Boolean(region && region.w > MIN_SIDE && region.h > MIN_SIDE);

/**
 * Shows a frozen picture of the captured screen and lets the user drag a region on it. `choice` resolves with the
 * user's choice.
 */
export class RegionBoard {
  readonly el: HTMLElement;
  readonly choice: Promise<RegionChoice>;
  readonly #size: Size;
  readonly #picture: HTMLElement;
  readonly #rect = h("div", { class: "svl-rec-rect", hidden: true });
  readonly #label = h("div", { class: "svl-rec-size", hidden: true });
  readonly #closing = new AbortController();
  #region: CaptureRegion | null;
  #drag: { x: number; y: number; moved: boolean } | null = null;
  #answer!: (choice: RegionChoice) => void;

  constructor({ picture, size, remembered = null, hint }: BoardOptions) {
    this.#picture = picture;
    this.#size = size;
    this.#region = remembered;
    this.choice = new Promise((resolve) => {
      this.#answer = resolve;
    });
    picture.classList.add("svl-rec-preview");
    const button = (label: string, run: () => void, primary = false) =>
      h("button", { class: `btn${primary ? " primary" : ""}`, type: "button", onclick: run }, label);
    this.el = h(
      "div",
      { class: "svl-rec-overlay frozen-full", tabindex: -1 },
      h("div", { class: "svl-rec-stage" }, picture, this.#rect, this.#label),
      h("div", { class: "svl-rec-hint" }, hint),
      h(
        "div",
        { class: "svl-rec-actions" },
        button("Hủy", () => this.cancel()),
        button("Dùng cả khung", () => this.#finish({ kind: "full", region: null })),
        button("Dùng vùng đã chọn", () => this.#confirm(), true),
      ),
    );
  }

  /** Adds the region chooser to the page and starts listening to keys and the pointer. */
  open(parent: HTMLElement): void {
    const { signal } = this.#closing;
    parent.append(this.el);
    this.#picture.addEventListener("pointerdown", (event) => this.#press(event), { signal });
    window.addEventListener("pointermove", (event) => this.#move(event), { signal });
    window.addEventListener("pointerup", () => this.#release(), { signal });
    window.addEventListener("pointercancel", () => this.#release(), { signal });
    window.addEventListener("resize", () => this.#draw(), { signal });
    window.addEventListener("keydown", (event) => this.#key(event), { signal, capture: true });
    this.el.focus();
    this.#draw();
  }

  cancel(): void {
    this.#finish({ kind: "cancel", region: null });
  }

  #finish(choice: RegionChoice): void {
    this.#closing.abort();
    this.el.remove();
    this.#answer(choice);
  }

  #confirm(): void {
    const region = this.#region;
    this.#finish(isLarge(region) ? { kind: "region", region } : { kind: "full", region: null });
  }

  #key(event: KeyboardEvent): void {
    // While a button has the focus, the Enter key presses this button instead of confirming the region.
    const pressed = event.key === "Enter" && (event.target as Element).closest?.(".svl-rec-actions");
    if (pressed || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.key === "Escape") this.cancel();
    else this.#confirm();
  }

  get #box(): Rect {
    return fitBox(this.#picture.getBoundingClientRect(), this.#size);
  }

  #at({ clientX, clientY }: PointerEvent): { x: number; y: number } {
    const { x, y, w, h } = this.#box;
    return {
      x: clamp((clientX - x) / Math.max(1, w), 0, 1),
      y: clamp((clientY - y) / Math.max(1, h), 0, 1),
    };
  }

  #press(event: PointerEvent): void {
    if (event.button !== 0) return;
    event.preventDefault();
    const at = this.#at(event);
    this.#drag = { ...at, moved: false };
    this.#region = { ...at, w: PRESS_SIZE, h: PRESS_SIZE };
    this.#draw();
  }

  #move(event: PointerEvent): void {
    const drag = this.#drag;
    if (!drag) return;
    const { x, y } = this.#at(event);
    const w = Math.abs(x - drag.x);
    const h = Math.abs(y - drag.y);
    this.#region = { x: Math.min(x, drag.x), y: Math.min(y, drag.y), w, h };
    drag.moved ||= w > MIN_MOVE || h > MIN_MOVE;
    this.#draw();
  }

  #release(): void {
    const drag = this.#drag;
    this.#drag = null;
    if (drag?.moved && isLarge(this.#region)) this.#confirm();
  }

  #draw(): void {
    const region = this.#region;
    const empty = !region?.w || !region.h;
    this.#rect.hidden = this.#label.hidden = empty;
    if (empty) return;
    const box = this.#box;
    const left = box.x + region.x * box.w;
    const top = box.y + region.y * box.h;
    const width = Math.max(1, region.w * box.w);
    const height = Math.max(1, region.h * box.h);
    Object.assign(this.#rect.style, {
      left: `${left}px`,
      top: `${top}px`,
      width: `${width}px`,
      height: `${height}px`,
    });
    this.#label.textContent = sizeLabel(region.w * this.#size.width, region.h * this.#size.height);
    const { above, below, edge, right } = LABEL_SPACE;
    const over = top - above;
    const y = over < edge ? Math.min(top + height + below, innerHeight - above) : over;
    const x = left + LABEL_SPACE.width > innerWidth ? innerWidth - right : left;
    Object.assign(this.#label.style, { left: `${Math.max(edge, x)}px`, top: `${y}px` });
  }
}
