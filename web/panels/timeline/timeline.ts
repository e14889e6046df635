import { App } from "../../core/app";
import type { EventName, Payload } from "../../core/events";
import { util } from "../../core/util";
import { Inplace } from "../../model/inplace/api";
import { Project } from "../../model/project/api";
import { mapTime } from "../../model/project/map-time";
import type { RulerInfo, SelectHow, TimelineApi, TimelineInstance, TimelineView } from "./api";
import { RowList } from "./rows/list";
import { select } from "./rows/select";

const { h } = util;

/** Content is made in steps of so many pixels, one step beyond the visible part: scrolling finds it there. */
const STEP = 200;

/** Pixels for a second of an empty composition. */
export const START_PPS = 80;

/** One open timeline: its elements, its scale and the composition it shows. */
export class Timeline implements TimelineView {
  readonly canvas = h("canvas", { class: "tl-rcanvas" });
  readonly corner = h("div", { class: "tl-corner" });
  readonly ruler = h("div", { class: "tl-ruler" }, this.canvas);
  readonly rows = h("div", { class: "tl-rows" });
  readonly endShade = h("div", { class: "tl-endshade" });
  readonly playhead = h("div", { class: "tl-playhead" }, h("div", { class: "tl-phead-h" }));
  readonly inner = h(
    "div",
    { class: "tl-inner" },
    h("div", { class: "tl-rulerrow" }, this.corner, this.ruler),
    this.rows,
    this.endShade,
    this.playhead,
  );
  readonly scroll = h("div", { class: "tl-scroll" }, this.inner);
  readonly list = new RowList(this);
  readonly slider = h("input", {
    type: "range",
    class: "tl-zoom",
    min: 0,
    max: 100,
    title: "Phóng to/thu nhỏ timeline (Ctrl + cuộn chuột)",
  });
  /** The text of the time display. */
  readonly timeText = document.createTextNode("");
  api!: TimelineApi;
  pps = START_PPS;
  dragUI: TimelineView["dragUI"] = { ids: [], dy: 0 };
  scrubs = false;
  anchor: string | null = null;
  renders = 0;
  /** A render is on its way. */
  queued = false;
  rulerInfo: RulerInfo | null = null;
  /** What the ruler was drawn from. */
  rulerShows = "";
  /**
   * The visible stretch of the tracks, in pixels from their left end. Measured where the rows are drawn: what
   * follows the playhead reads it here, since asking the page would lay it out again at each step.
   */
  seen = { left: 0, width: 0, barHeight: 0 };
  /** Where the next render scrolls to, once the content has its new width: the view could not go there before. */
  goTo: number | null = null;
  /** How far the view was scrolled when it was last seen. */
  place = { left: 0, top: 0 };
  /** Set while the label colours are open. */
  closePalette: (() => void) | null = null;
  readonly #ends: (() => void)[] = [];

  constructor(
    readonly body: HTMLElement,
    readonly inst: TimelineInstance,
  ) {}

  on<E extends EventName>(event: E, fn: (payload: Payload<E>) => void): void {
    this.atEnd(
      App.on(event, (payload) => {
        if (this.inst.alive) fn(payload);
      }),
    );
  }

  /** Called when the timeline closes. */
  atEnd(fn: () => void): void {
    this.#ends.push(fn);
  }

  end(): void {
    this.inst.alive = false;
    for (const fn of this.#ends.splice(0)) fn();
  }

  /** Its tab is behind another one, or its panel is not in the page. */
  get hidden(): boolean {
    return !this.body.isConnected || this.body.hidden === true;
  }

  /** It shows the composition on which the user works. */
  get active(): boolean {
    return !this.inst.compId || this.inst.compId === activeComp();
  }

  inComp<T>(work: () => T): T | null {
    const { compId } = this.inst;
    const { project, state } = App;
    if (Inplace.st && Inplace.st.hostId === (compId ?? Inplace.st.hostId)) return Inplace.asHost(work);
    if (!compId || compId === project.openId) return work();
    if (!Project.getCompData(compId)) return null;
    const { time, selection } = state;
    state.time = mapTime(project.openId, compId, time) ?? project._timeStack[compId] ?? 0;
    state.selection = [];
    try {
      return Project.withComp(compId, work);
    } finally {
      state.time = time;
      state.selection = selection;
    }
  }

  select(layerId: string, how: SelectHow): void {
    select(this, layerId, how);
  }

  get span(): { from: number; to: number } {
    const { left, width } = this.seen;
    return { from: Math.floor(left / STEP - 1) * STEP, to: Math.ceil((left + width) / STEP + 1) * STEP };
  }

  near(left: number, width = 0): boolean {
    const { from, to } = this.span;
    return left <= to && left + width >= from;
  }
}

/** The composition on which the user works: the outer one while a nested one is edited in place. */
export const activeComp = (): string => Inplace.dispComp().id;
