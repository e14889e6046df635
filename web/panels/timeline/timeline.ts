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

/**
 * Content of the tracks is created for the visible part and at least this many pixels on each side. The range changes
 * in steps of this many pixels.
 */
const SPAN_STEP = 200;

/** Initial zoom of an empty composition, in pixels per second. */
export const START_PPS = 80;

/** An open timeline: its elements, its zoom, and the composition that it shows. */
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
  readonly timeText = document.createTextNode("");
  api!: TimelineApi;
  pps = START_PPS;
  dragUI: TimelineView["dragUI"] = { ids: [], dy: 0 };
  anchor: string | null = null;
  renders = 0;
  readonly beforeRender = new Set<() => void>();
  /** Whether a render is scheduled. */
  queued = false;
  rulerInfo: RulerInfo | null = null;
  /**
   * The values with which the ruler was last drawn, joined into a text. If they are unchanged, the ruler isn't drawn
   * again.
   */
  rulerShows = "";
  /**
   * Visible part of the tracks in pixels from their left end, and the height of clip bars. Measured once for each
   * render, because measuring during playback would force the browser to lay out the page for each frame.
   */
  seen = { left: 0, width: 0, barHeight: 0 };
  /** Scroll position to be set during the next render, when the content has its new size; null for none. */
  goTo: ScrollToOptions | null = null;
  /** Scroll position when the timeline was last visible. */
  place = { left: 0, top: 0 };
  /** Closes the open palette of label colours; null while no palette is open. */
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

  /** Registers a function that is called when the timeline closes. */
  atEnd(fn: () => void): void {
    this.#ends.push(fn);
  }

  end(): void {
    this.inst.alive = false;
    for (const fn of this.#ends.splice(0)) fn();
  }

  /** Whether the timeline is in a background tab or not in the page. */
  get hidden(): boolean {
    return !this.body.isConnected || this.body.hidden === true;
  }

  /** Whether the timeline shows the edited composition. */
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
    return {
      from: Math.floor(left / SPAN_STEP - 1) * SPAN_STEP,
      to: Math.ceil((left + width) / SPAN_STEP + 1) * SPAN_STEP,
    };
  }

  near(left: number, width = 0): boolean {
    const { from, to } = this.span;
    return left <= to && left + width >= from;
  }
}

/**
 * Returns the id of the composition that the viewer displays. The user edits this composition or one that is nested
 * in it.
 */
export const activeComp = (): string => Inplace.dispComp().id;
