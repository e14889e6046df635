/*
 * Rebuilds the list of timeline rows from the open composition on each render. `drawRows` sets the
 * content width, then a `Listing` takes a line from `tl.list` for each shown row, for the lanes
 * below it and, recursively, for the rows of unfolded nested compositions. Lines are found by key,
 * so one from the last render is updated instead of created again. The order of the `take` calls
 * is the order on screen, and `tl.list.show` must follow them, because it drops the lines that
 * weren't taken.
 */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Inplace } from "../../../model/inplace/api";
import { type Row, Tracks } from "../../../model/tracks/api";
import { type ClipHint, clipLanes, type Lane, type LaneContext, rowLanes } from "../api";
import { movePlayhead } from "../playhead";
import { drawRuler } from "../ruler";
import { trackX } from "../scale";
import type { Timeline } from "../timeline";
import { LaneLine } from "./lane";
import { emptyChild } from "./nested";
import { LayerRow } from "./row";
import { type RowValues, rowValuesOf } from "./shared";

const MIN_TRACK = 200;
/** Pixels of empty track after the end of the composition. */
const SPACE_AFTER_END = 160;

const EMPTY = 'Chưa có lớp nào. Nhập video/ảnh/âm thanh rồi kéo vào đây, hoặc bấm "＋ Lớp mới".';
const ALL_SHY = 'Mọi hàng đang được giấu (shy). Bấm nút "Giấu lớp" để hiện lại.';

const isHidden = (row: Row) => Tracks.shyHidden() && Tracks.isShyRow(row);

/**
 * Lists the timeline's rows: those of the open composition, and those of nested compositions that the user has
 * unfolded.
 */
class Listing {
  /**
   * Counts only rows of the open composition, because `drawRows` compares the number with the
   * length of `Tracks.rows()` to find out whether nothing is left to show.
   */
  hidden = 0;

  constructor(
    readonly tl: Timeline,
    readonly trackWidth: number,
  ) {}

  /**
   * Reads `Tracks.rows()` anew on each call, so for a nested composition it has to run inside
   * `Inplace.inChild`.
   */
  rows(shared: RowValues): void {
    for (const row of Tracks.rows()) {
      if (isHidden(row)) this.hidden += shared.chain.length ? 0 : 1;
      else this.#row(row, shared);
    }
  }

  #row(row: Row, shared: RowValues): void {
    const { tl, trackWidth } = this;
    const key = `${shared.ctx}/${row.id}`;
    tl.list.take(key, () => new LayerRow(tl)).update(row, shared);
    const context: LaneContext = { tl, row, trackWidth, pps: tl.pps, shift: shared.shift };
    rowLanes.each((source) => {
      this.#lanes(source.lanes(context), `${key}/${source.id}`, shared);
    });
    const expanded = row.clips.filter((clip) => clip.expanded);
    for (const layer of expanded) {
      // The index counts all clips of the row, not just the expanded ones: if only the second of
      // three clips is expanded, the hint has `idx` 2 and `many` false.
      const hint = hintOf(row, row.clips.indexOf(layer), expanded.length > 1);
      clipLanes.each((source) => {
        const lanes = source.lanes({ ...context, layer, hint });
        this.#lanes(lanes, `${key}/${layer.id}/${source.id}`, shared);
      });
    }
    this.#children(row, shared);
  }

  #lanes(lanes: readonly Lane[], key: string, shared: RowValues): void {
    for (const lane of lanes) {
      this.tl.list.take(`${key}/${lane.key}`, () => new LaneLine(lane)).update(lane, shared);
    }
  }

  #children(row: Row, { chain, host }: RowValues): void {
    // The chain is empty for the open composition and grows by one clip id per level, so this ends
    // the recursion at `MAXD` levels.
    if (chain.length >= Inplace.MAXD) return;
    for (const clip of row.clips.filter((one) => Inplace.isOpen(one))) {
      const inner = [...chain, clip.id];
      // `App.project` and `Tracks.rows()` are read for the nested composition here, so its values
      // and rows must be built within the callback, not after it.
      Inplace.inChild(host.id, inner, host.time, () => {
        const shared = rowValuesOf(this.tl, host, inner);
        if (App.project.layers.length) this.rows(shared);
        else {
          this.tl.list.take(`${shared.ctx}/empty`, () => ({ el: emptyChild(shared), draw() {} }));
        }
      });
    }
  }
}

function hintOf(row: Row, index: number, many: boolean): ClipHint | null {
  if (row.clips.length < 2) return null;
  return { same: row.clips.every((clip) => clip.name === row.clips[0]!.name), idx: index + 1, many };
}

function shyMaster(tl: Timeline, hidden: number): void {
  const button = tl.corner.querySelector<HTMLElement>(".tl-shy-master")!;
  const on = Tracks.shyHidden();
  button.classList.toggle("on", on);
  const state = on
    ? `ĐANG BẬT (đang giấu ${hidden} hàng shy khỏi danh sách; vẫn hiển thị trong video)`
    : "tắt";
  button.title = `Giấu lớp: ${state} — bấm để bật/tắt`;
}

/** Sets the width of the scrolled content for the current zoom. Returns the width of the tracks. */
function sizeContent(tl: Timeline): number {
  const { comp, layers } = App.project;
  const { duration } = comp;
  // Make room for clips beyond the end of the composition. If the content were too narrow, the sticky row headers
  // would scroll out of view.
  const end = layers.reduce((last, layer) => Math.max(last, layer.start + layer.dur), duration);
  // With an end of 10 and `pps` 50 this gives 10 * 50 + 160 = 660 pixels; with `pps` 2 the result
  // of 180 is raised to 200.
  const width = Math.max(MIN_TRACK, end * tl.pps + SPACE_AFTER_END);
  tl.inner.style.width = `calc(var(--tl-head-w) + ${width}px)`;
  tl.endShade.style.left = `calc(var(--tl-head-w) + ${trackX(tl, duration)}px)`;
  return width;
}

/** Updates all rows of the timeline from the open composition. */
export function drawRows(tl: Timeline): void {
  const { comp, layers } = App.project;
  Tracks.normalize(layers, comp, { soft: true });
  // A lane without `shows` uses this count as its text, so it must be raised before the lines are
  // drawn; otherwise such a lane would keep its old content.
  tl.renders++;
  const listing = new Listing(tl, sizeContent(tl));
  listing.rows(rowValuesOf(tl, { id: comp.id, time: App.state.time }, []));
  // The case without layers is tested first, because the hidden count and the number of rows can
  // then both be 0, which would select the message about shy rows.
  const message = !layers.length ? EMPTY : listing.hidden === Tracks.rows().length ? ALL_SHY : null;
  // Also applies a pending scroll position, which needs the content width that `sizeContent` has
  // set above.
  tl.list.show(message ? [util.h("div", { class: "tl-empty" }, util.h("span", null, message))] : []);
  shyMaster(tl, listing.hidden);
  drawRuler(tl);
  movePlayhead(tl);
}
