import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Tracks } from "../../../model/tracks/api";
import { setChildren } from "../../../ui/children";
import { type BarPart, barDecorators } from "../api";
import { snapPx } from "../ruler-ticks";
import type { RowValues } from "./shared";

const { h } = util;
const MIN_WIDTH = 3;
const FADE_KNOB_RADIUS = 4;
const STATES = ["sel", "hidden", "locked", "dragging", "labeled", "matted", "mattesrc"] as const;

/**
 * The drawn part of a clip bar begins and ends at multiples of this many pixels, so that scrolling rarely redraws the
 * bar.
 */
const PART_STEP = 200;

/**
 * The name of a clip stays visible while the clip's start is scrolled out of view. Browsers composite every name that
 * can move like this as a layer of its own, and thousands of such layers would slow down each frame. So names can only
 * move in clips that begin to the left of the visible part, or at most this many pixels after its left edge.
 */
const PINNED_NAME_MARGIN = 100;
/**
 * In clip bars with fewer pixels than this, the name doesn't move when the user scrolls, because there is no space
 * for it.
 */
const MIN_PINNED_WIDTH = 40;

const px = (n: number) => `${n}px`;

function stateClasses(layer: Layer, shared: RowValues, dragged: boolean): string[] {
  const on = [
    shared.selected.has(layer.id),
    !layer.visible,
    layer.locked,
    dragged,
    Boolean(layer.labelColor),
    Boolean(layer.matte?.src),
    shared.sources.has(layer.id),
  ];
  return STATES.filter((_, i) => on[i]);
}

/**
 * Returns the x positions of the keyframe marks on the visible part of a bar, at most one for each pixel. Keyframes
 * outside the clip, which a cut may leave behind, are not shown: they would appear on the neighbouring clip.
 */
function keyMarks(layer: Layer, { fps, pps, ratio, shift, tl }: RowValues): number[] {
  const start = util.snapTime(layer.start, fps);
  const { from, to } = tl.span;
  const first = Math.max((from - shift) / pps, layer.start - Tracks.EPS);
  const last = Math.min((to - shift) / pps, layer.start + layer.dur + Tracks.EPS);
  const places = new Set<number>();
  for (const keys of Object.values(layer.keys)) {
    for (const { t } of keys) {
      if (t >= first && t <= last) places.add(snapPx((util.snapTime(t, fps) - start) * pps, ratio));
    }
  }
  return [...places];
}

/** Returns the part of a clip bar that must be drawn, which is a little more than the visible part. */
function visiblePart({ start, dur }: Layer, { pps, shift, tl }: RowValues): BarPart {
  const left = start * pps + shift;
  const { from, to } = tl.span;
  const width = Math.max(MIN_WIDTH, dur * pps);
  return {
    from: Math.max(0, Math.floor((from - left) / PART_STEP) * PART_STEP),
    to: Math.min(width, Math.ceil((to - left) / PART_STEP) * PART_STEP),
    height: tl.seen.barHeight,
  };
}

const handle = (type: string, side: string, title: string) => h("div", { class: `${type} ${side}`, title });

/**
 * Creates the elements of a bar that react to the pointer. They must not be replaced: if an element under the pointer
 * is removed while the bar shrinks, browsers keep showing the bar as hovered.
 */
const interactiveParts = () => ({
  label: h("span", { class: "tl-bar-label" }),
  trimIn: handle("tl-h", "l", "Kéo để cắt đầu clip"),
  trimOut: handle("tl-h", "r", "Kéo để cắt cuối clip"),
  fadeIn: handle("tl-fade", "l", "Kéo để chỉnh mờ dần vào"),
  fadeOut: handle("tl-fade", "r", "Kéo để chỉnh mờ dần ra"),
});

function fadeShape(side: "in" | "out", seconds: number, pps: number): HTMLElement | null {
  return seconds > 0
    ? h("div", { class: `fade-shape ${side}`, style: { width: px(snapPx(seconds * pps)) } })
    : null;
}

/**
 * The bar of one clip in the timeline. Its position and state are updated with each render. Its content, such as name
 * and thumbnails, is only updated while the bar is in or near the visible part of the timeline.
 */
export class Bar {
  readonly el: HTMLElement;
  #interactive?: ReturnType<typeof interactiveParts>;
  #layer!: Layer;
  #shared!: RowValues;
  #place = "";
  #states = "";
  #content = "";

  constructor(id: string) {
    this.el = h("div", { class: "tl-bar", dataset: { id } });
  }

  update(layer: Layer, shared: RowValues): void {
    this.#layer = layer;
    this.#shared = shared;
    const { fps, pps, ratio } = shared;
    const { ids, dy } = shared.tl.dragUI;
    const dragged = dy !== 0 && ids.includes(layer.id);
    const left = snapPx(util.snapTime(layer.start, fps) * pps, ratio);
    const width = Math.max(MIN_WIDTH, snapPx(util.snapTime(layer.dur, fps) * pps, ratio));
    const shifted = dragged ? `;transform:translateY(${dy}px)` : "";
    const place = `left:${left}px;width:${width}px;--c:${Tracks.clipColor(layer)}${shifted}`;
    if (place !== this.#place) this.el.style.cssText = this.#place = place;
    const on = stateClasses(layer, shared, dragged);
    if (on.join() === this.#states) return;
    this.#states = on.join();
    for (const state of STATES) this.el.classList.toggle(state, on.includes(state));
  }

  draw(): void {
    const { pps, shift, tl } = this.#shared;
    const left = this.#layer.start * pps + shift;
    const width = this.#layer.dur * pps;
    if (!tl.near(left, width)) return;
    this.#drawContent();
    const isPinned =
      width >= MIN_PINNED_WIDTH && left < tl.seen.left + PINNED_NAME_MARGIN && left + width > tl.seen.left;
    this.#interactive?.label.classList.toggle("pinned", isPinned);
  }

  #drawContent(): void {
    const { fps, pps, ratio, tl } = this.#shared;
    const layer = this.#layer;
    const keyPositions = keyMarks(layer, this.#shared);
    const time = (t: number) => util.fmtT(t, fps);
    const title = `${layer.name}  (${time(layer.start)} → ${time(layer.start + layer.dur)})`;
    const part = visiblePart(layer, this.#shared);
    const extras = barDecorators.sorted().map((one) => one.shows?.(layer, part) ?? tl.renders);
    const content = [title, pps, ratio, layer.dur, layer.fadeIn, layer.fadeOut, keyPositions, extras].join(
      "|",
    );
    if (content === this.#content || this.el.querySelector(".tl-rename-bar")) return;
    this.#content = content;
    this.#fill(title, keyPositions, part);
  }

  #fill(title: string, keyPositions: readonly number[], part: BarPart): void {
    const { el } = this;
    const layer = this.#layer;
    const { pps } = this.#shared;
    const knob = (seconds: number) => px(Math.max(0, seconds * pps - FADE_KNOB_RADIUS));
    // Decorators may have added CSS classes during the last render, so set all classes again.
    el.className = ["tl-bar", ...this.#states.split(",")].join(" ").trim();
    el.title = title;
    this.#interactive ??= interactiveParts();
    const { label, trimIn, fadeIn, fadeOut } = this.#interactive;
    setChildren(el, Object.values(this.#interactive));
    label.textContent = layer.name;
    label.after(...keyPositions.map((x) => h("i", { class: "kfmark", style: { left: px(x) } })));
    barDecorators.each((one) => one.decorate(el, layer, pps, part));
    fadeIn.style.left = knob(layer.fadeIn);
    fadeOut.style.right = knob(layer.fadeOut);
    const shapes = [fadeShape("in", layer.fadeIn, pps), fadeShape("out", layer.fadeOut, pps)];
    trimIn.before(...shapes.filter((shape) => shape !== null));
  }
}

/**
 * Joins all plain values of an object into a text. When this text changes, the thumbnails, waveforms or other
 * pictures in the clip's bar are drawn again.
 */
function plainFields(record: object): string {
  return Object.values(record)
    .filter((value) => typeof value !== "object")
    .join();
}

barDecorators.add({
  id: "type",
  order: 10,
  shows: (layer) =>
    App.layerType(layer)?.decorateBar ? `${plainFields(layer)};${plainFields(layer.data)}` : "",
  decorate: (bar, layer, pps) => App.layerType(layer)?.decorateBar?.(bar, layer, pps),
});
