import { App } from "../../../core/app";
import { plugins } from "../../../core/registry";
import { Engine } from "../../../engine/playback/api";
import { Renderer } from "../../../engine/renderer/api";
import { Tracks } from "../../../model/tracks/api";
import { shiftFrom } from "../../../model/tracks/shift";
import type { TimelineGapsApi } from "../../../panels/timeline/api";
import { UI } from "../../../ui/api";
import { type RowGap, TimelineGaps } from "../gaps-api";

/** Maximum length in seconds of a gap that counts as closed. */
const MAX_CLOSED_SECONDS = 0.001;
const MAX_PASSES = 1000;

const allRows = (): boolean => App.Ripple?.mode() === 2;

/** Moves the following clips to the left, as far as possible without overlaps. Returns the distance in seconds. */
function shortenGap(rowId: string, { t0, t1 }: RowGap): number {
  const later = shiftFrom(t1, { rowId, allRows: allRows() });
  const delta = Math.max(t0 - t1, later.minDelta);
  if (delta >= -Tracks.EPS) return 0;
  later.apply(delta);
  return -delta;
}

const isOpen = ({ t0, t1 }: RowGap, closed: number): boolean => closed < t1 - t0 - MAX_CLOSED_SECONDS;

/** Runs an edit that may move the clips of a row. Refuses if one of them is locked. */
function editRow<T>(rowId: string, label: string, work: () => T): T | null {
  if (Tracks.clipsOf(rowId).some(({ locked }) => locked)) {
    UI.toast("Hàng đang khóa — mở khóa để lấp khoảng trống", "warn");
    return null;
  }
  const result = App.edit(label, () => {
    const done = work();
    return done;
  });
  Engine.syncMedia(Engine.playing);
  Renderer.request();
  return result;
}

/**
 * Closes the gaps between the clips of a row, one after another, because closing one gap moves the next. With
 * `withLead`, also closes the gap before the first clip. Skips gaps that can't be closed.
 */
function shortenAll(rowId: string, withLead: boolean): { moved: number; blocked: boolean } {
  const result = { moved: 0, blocked: false };
  let passed = -1;
  for (let pass = 0; pass < MAX_PASSES; pass++) {
    const next = ({ t0, lead }: RowGap) => t0 > passed + Tracks.EPS && (withLead || !lead);
    const gap = TimelineGaps.gaps(rowId).find(next);
    if (!gap) break;
    const closed = shortenGap(rowId, gap);
    if (closed) result.moved++;
    if (isOpen(gap, closed)) result.blocked = true;
    passed = gap.t0;
  }
  return result;
}

const members: TimelineGapsApi = {
  gaps(rowId) {
    const gaps: RowGap[] = [];
    let end = 0;
    for (const [i, clip] of Tracks.clipsOf(rowId).entries()) {
      if (clip.start > end + Tracks.EPS) gaps.push({ t0: end, t1: clip.start, lead: i === 0 });
      end = Math.max(end, clip.start + clip.dur);
    }
    return gaps;
  },

  gapAt(rowId, t) {
    const holds = ({ t0, t1 }: RowGap) => t0 - Tracks.EPS <= t && t <= t1 + Tracks.EPS;
    return TimelineGaps.gaps(rowId).find(holds) ?? null;
  },

  close(rowId, gap) {
    if (!gap) return false;
    const closed = editRow(rowId, "Lấp đầy khoảng trống", () => shortenGap(rowId, gap));
    if (closed === null) return false;
    if (isOpen(gap, closed)) {
      const partly = "Chỉ lấp được một phần (clip ở hàng khác chặn — Ripple tất cả hàng)";
      UI.toast(closed ? partly : "Không lấp được: clip ở hàng khác chặn (Ripple tất cả hàng)", "warn");
    }
    return closed > 0;
  },

  closeAll(rowId, withLead) {
    const done = editRow(rowId, "Lấp đầy tất cả khoảng trống trên hàng", () => shortenAll(rowId, withLead));
    if (done?.blocked) {
      const why = "(clip ở hàng khác chặn — Ripple tất cả hàng)";
      UI.toast(`Một số khoảng trống chỉ lấp được một phần ${why}`, "warn");
    }
    return done?.moved ?? 0;
  },

  menu(rowId, t, x, y) {
    const gap = TimelineGaps.gapAt(rowId, t);
    if (!gap) return false;
    const reach = allRows() ? " (Ripple: mọi hàng)" : "";
    const items = [
      {
        label: `Lấp đầy khoảng trống này${reach}`,
        run: () => void TimelineGaps.close(rowId, TimelineGaps.gapAt(rowId, t)),
      },
      {
        label: `Lấp đầy tất cả khoảng trống trên hàng này${reach}`,
        run: () => void TimelineGaps.closeAll(rowId, gap.lead),
      },
    ];
    UI.popupMenu(items, x, y);
    return true;
  },
};
Object.assign(TimelineGaps, members);

plugins.add({
  id: "timeline-gaps",
  name: "Lấp đầy khoảng trống trên timeline — v1.17.18",
  description:
    "Chuột phải vào khoảng trống giữa các clip: lấp khoảng này / mọi khoảng trên hàng (tương thích Ripple).",
});
