import { App } from "../../core/app";
import type { PanelApi, PanelInstance } from "../../core/defs";
import { followPointer, isDraggedIn } from "../../ui/drag";
import {
  Gestures,
  pressSteps,
  rowMenus,
  type TimelineApi,
  type TimelineInstance,
  timelineParts,
} from "./api";
import { focus, timelines } from "./focus";
import { followPlayhead, refreshPlayhead, refreshView } from "./playhead";
import { activeClip } from "./rows/active-clip";
import { drawRows } from "./rows/draw";
import { openPalette, setLabelColor } from "./rows/palette";
import { pressRows } from "./rows/press";
import { renameClip, renameRow, rowEls } from "./rows/rename";
import { reorderByDrag } from "./rows/reorder";
import { frameSnap, headW, timeToClientX, timeToX, xToTime } from "./scale";
import { Snap } from "./snap-state";
import { Timeline } from "./timeline";
import { buildToolbar, fillCorner } from "./toolbar";
import { fitAll, setPps, zoomByWheel } from "./zoom";

function render(tl: Timeline): void {
  const { inst } = tl;
  tl.queued = false;
  if (!inst.alive) return;
  const wasHidden = inst.stale;
  inst.stale = tl.hidden;
  if (inst.stale) {
    tl.list.clear();
    return;
  }
  // The browser has reset the scroll position while the timeline was hidden, so restore it.
  if (wasHidden) tl.goTo = { ...tl.place };
  tl.inComp(() => drawRows(tl));
}

/**
 * Returns a function that renders the timeline with the next animation frame, or at the time `skipUntil` if that is
 * later. Several calls before then cause only one render.
 */
function scheduler(tl: Timeline): () => void {
  const run = () => {
    const wait = tl.inst.skipUntil - performance.now();
    if (wait > 0) {
      setTimeout(run, wait);
      return;
    }
    const works = [...tl.beforeRender];
    tl.beforeRender.clear();
    for (const work of works) work();
    // One of the functions in `beforeRender` may have changed the zoom, which renders the timeline at once.
    if (tl.queued) tl.api.render();
  };
  return () => {
    if (tl.queued || !tl.inst.alive) return;
    tl.queued = true;
    requestAnimationFrame(run);
  };
}

function makeApi(tl: Timeline): TimelineApi {
  const fit = () => fitAll(tl);
  return {
    compId: tl.inst.compId,
    inst: tl.inst,
    playheadEl: tl.playhead,
    marquee: false,
    rulerInfo: () => tl.rulerInfo,
    setPps: (value, anchorX) => setPps(tl, value, anchorX),
    getPps: () => tl.pps,
    fit,
    fitZoom: fit,
    renameClip: (layerId) => renameClip(tl, layerId),
    renameRow: (rowId) => renameRow(tl, rowId),
    openPalette: (ids, x, y, rowId) => openPalette(tl, ids, x, y, rowId),
    setLabelColor,
    setSnap: (value) => Snap.set(value),
    snapEnabled: () => Snap.state() > 0,
    snapState: () => Snap.state(),
    snapTargets: (excluded = []) => Gestures.snapTargets?.(tl, excluded) ?? [],
    activeClip: (row) => activeClip(row),
    rowEls: () => rowEls(tl),
    timeToX: (t) => timeToX(tl, t),
    timeToClientX: (t) => timeToClientX(tl, t),
    xToTime: (clientX) => xToTime(tl, clientX),
    headW: () => headW(tl),
    frameSnap,
    schedule: scheduler(tl),
    render: () => render(tl),
  };
}

function listenToPointer(tl: Timeline): void {
  const onPress = (event: PointerEvent) => {
    const taken = pressSteps.first((step) => step.press(tl, event));
    if (taken) event.stopPropagation();
    if (typeof taken === "object") followPointer(tl.scroll, event, taken);
  };
  tl.body.addEventListener("pointerdown", onPress, true);
  tl.rows.addEventListener("pointerdown", (event) => pressRows(tl, event));
  tl.rows.addEventListener("contextmenu", (event) => {
    if (!rowMenus.first((menu) => menu.open(tl, event))) return;
    event.preventDefault();
    event.stopPropagation();
  });
  tl.ruler.addEventListener("pointerdown", (event) => Gestures.startScrub?.(tl, event));
  reorderByDrag(tl);
  zoomByWheel(tl);
}

function follow(tl: Timeline): void {
  const { api } = tl;
  tl.on("project:changed", api.schedule);
  tl.on("selection:changed", api.schedule);
  tl.on("inplace:toggled", api.schedule);
  tl.on("graphics:restored", () => {
    tl.rulerShows = "";
    api.schedule();
  });
  tl.on("comp:changed", () => {
    api.schedule();
    if (tl.active) App.Timeline = api;
  });
  tl.on("time:changed", ({ playing, isKept }) => {
    refreshPlayhead(tl);
    if (!tl.hidden && !isDraggedIn(tl.scroll) && !isKept) followPlayhead(tl, playing);
    // The header of a row shows the clip at the playhead, so the header may have to change.
    if (!playing && !tl.hidden && !tl.queued && tl.inComp(() => tl.list.isOutdated)) api.schedule();
  });
  tl.on("timefmt:changed", () => {
    refreshView(tl);
    api.schedule();
  });
  let drawn = "";
  tl.on("frame:rendered", () => {
    const now = `${App.state.time} ${App.project.openId}`;
    if (now === drawn) return;
    drawn = now;
    refreshPlayhead(tl);
  });
}

function followSize(tl: Timeline): void {
  // Between an edit and the next render, the rows may still show deleted clips. Skip the update then, because the
  // render updates the view anyway.
  const refresh = () => {
    if (!tl.queued) refreshView(tl);
  };
  tl.scroll.addEventListener("scroll", () => {
    const { scrollLeft, scrollTop } = tl.scroll;
    if (!tl.hidden && !tl.inst.stale) tl.place = { left: scrollLeft, top: scrollTop };
    refresh();
  });
  const sizes = new ResizeObserver(refresh);
  sizes.observe(tl.scroll);
  // The display scale may have changed. Render again, because lines are aligned to device pixels.
  window.addEventListener("resize", tl.api.schedule);
  tl.atEnd(() => {
    sizes.disconnect();
    window.removeEventListener("resize", tl.api.schedule);
  });
}

/** Zoom and scroll position of closed timelines, by composition id. They are used when the timeline opens again. */
const closedViews = new Map<string, Pick<Timeline, "pps" | "place">>();
App.on("project:changed", ({ reset }) => {
  if (reset) closedViews.clear();
});

function close(tl: Timeline): void {
  const { active, inst, pps, place } = tl;
  if (inst.compId) closedViews.set(inst.compId, { pps, place });
  tl.closePalette?.();
  tl.end();
  timelines.splice(timelines.indexOf(tl), 1);
  if (App.Timeline === tl.api) {
    App.Timeline = (timelines.find((one) => one.active) ?? timelines[0])?.api ?? null;
  }
  if (active) {
    setTimeout(() => {
      if (timelines[0]) focus(timelines[0]);
    });
  }
}

/** Builds a timeline in the body of its tab. */
export function createTimeline(body: HTMLElement, given: PanelInstance | null): PanelApi {
  const record = given ?? { key: "" };
  const inst = Object.assign(record, {
    compId: record.key || null,
    alive: true,
    stale: false,
    skipUntil: 0,
  }) as TimelineInstance;
  const tl = new Timeline(body, inst);
  Object.assign(tl, closedViews.get(record.key));
  tl.goTo = { ...tl.place };
  tl.api = inst.api = makeApi(tl);
  timelines.push(tl);
  body.classList.add("timeline");
  fillCorner(tl);
  body.append(buildToolbar(tl), tl.scroll);
  listenToPointer(tl);
  follow(tl);
  followSize(tl);
  timelineParts.each((part) => {
    const end = part.attach(tl);
    if (end) tl.atEnd(end);
  });
  if (!App.Timeline || tl.active) App.Timeline = tl.api;
  tl.api.render();
  return {
    onShow: () => {
      setTimeout(() => {
        if (inst.stale || !tl.rows.firstChild) tl.api.render();
        else refreshView(tl);
      });
    },
    onActivated: () => void focus(tl),
    onClose: () => close(tl),
  };
}
