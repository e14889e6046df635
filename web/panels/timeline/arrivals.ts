import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { dragNumber } from "../../ui/drag";
import { type TimelineView, timelineParts } from "./api";
import { seenWidth } from "./scale";
import { START_PPS } from "./timeline";

/** State of a timeline before a change: its composition, the ids of its clips, and the end of the last clip. */
interface TimelineContent {
  comp: string;
  clips: ReadonlySet<string>;
  end: number;
}

const contentOf = (tl: TimelineView): TimelineContent =>
  tl.inComp(() => ({
    comp: App.project.comp.id,
    clips: new Set(App.project.layers.map(({ id }) => id)),
    end: Math.max(0, ...App.project.layers.map(({ start, dur }) => start + dur)),
  })) ?? { comp: "", clips: new Set(), end: 0 };

/**
 * Whether the timeline must be zoomed out to show newly added clips. If all clips were visible before, the new ones
 * must be visible up to their ends. Otherwise, it is enough that a part of each new clip is visible.
 */
function needsZoomOut(tl: TimelineView, clips: readonly Layer[], before: TimelineContent): boolean {
  const from = tl.scroll.scrollLeft / tl.pps;
  const to = from + seenWidth(tl) / tl.pps;
  const allWereVisible = from <= 0 && before.end <= to;
  return clips.some(
    ({ start, dur }) => start >= to || start + dur <= from || (allWereVisible && start + dur > to),
  );
}

/** Scrolls until the clip's row is visible. */
function scrollToRow(tl: TimelineView, { row }: Layer): void {
  const el = tl.api.rowEls().find((one) => one.dataset["row"] === row);
  el?.scrollIntoView({ block: "nearest", inline: "nearest" });
}

/** Zooms or scrolls a timeline so that new clips are visible, and so that an opened project is shown completely. */
timelineParts.add({
  id: "arrivals",
  order: 50,
  attach(tl) {
    let lastContent = contentOf(tl);
    let isJustOpened = false;
    /**
     * Whether the running drag has added clips, as a brush stroke on a new layer does. The timeline shows these clips
     * when the drag has ended.
     */
    let addedByDrag = false;

    const showNewClips = () => {
      if (!tl.inst.alive || tl.inst.stale || seenWidth(tl) <= 0) return;
      const before = lastContent;
      lastContent = contentOf(tl);
      const added = tl.inComp(() => App.project.layers.filter(({ id }) => !before.clips.has(id))) ?? [];
      const hasNewClips = !isJustOpened && before.comp === lastContent.comp && added.length > 0;
      if (isJustOpened) tl.scroll.scrollTop = 0;
      if (isJustOpened || (hasNewClips && needsZoomOut(tl, added, before))) tl.api.fit();
      isJustOpened = false;
      // The row can only be scrolled to after it was drawn.
      if (hasNewClips) setTimeout(() => tl.inst.alive && scrollToRow(tl, added[0]!));
    };
    // `showNewClips` may zoom out to show the new clips. Call it before the rows are drawn, since drawing them twice
    // takes long in large projects.
    const schedule = () => {
      tl.beforeRender.add(showNewClips);
      tl.api.schedule();
    };
    tl.on("project:loaded", () => {
      isJustOpened = true;
      schedule();
    });
    tl.on("project:changed", ({ structure, restored, reset }) => {
      if (restored || reset) lastContent = contentOf(tl);
      // An empty project starts with the standard zoom, not with the zoom of the previous project.
      if (reset && !lastContent.clips.size) {
        tl.api.setPps(START_PPS);
        tl.scroll.scrollLeft = 0;
      } else if (structure && dragNumber()) addedByDrag = true;
      else if (structure) schedule();
    });
    tl.on("drag:ended", () => {
      if (addedByDrag) schedule();
      addedByDrag = false;
    });
  },
});
