import { App } from "../../../core/app";
import { util } from "../../../core/util";
import type { Row } from "../../../model/tracks/api";
import { setChildren } from "../../../ui/children";
import { type HeadCell, headCells, type RowView } from "../api";
import type { Timeline } from "../timeline";
import { activeClip } from "./active-clip";
import { Bar } from "./bar";
import type { Line } from "./list";
import { markChild } from "./nested";
import { type RowValues, withCompOfRows } from "./shared";

const { h } = util;

/** A layer row with its header and the bars of its clips. */
export class LayerRow implements Line, RowView {
  readonly tl: Timeline;
  readonly head = h("div", { class: "tl-head", draggable: "true" });
  readonly track = h("div", { class: "tl-track" });
  readonly el = h("div", { class: "tl-row layer" }, this.head, this.track);
  row!: Row;
  clip!: RowView["clip"];
  #shared!: RowValues;
  #bars = new Map<string, Bar>();
  #order = "";
  readonly #cells = new Map<string, { text: string; el: HTMLElement | null }>();

  constructor(tl: Timeline) {
    this.tl = tl;
  }

  update(row: Row, shared: RowValues): void {
    this.row = row;
    this.#shared = shared;
    this.clip = activeClip(row, shared.selected);
    const { classList, dataset } = this.el;
    classList.toggle(
      "sel",
      row.clips.some((clip) => shared.selected.has(clip.id)),
    );
    const order = row.clips.map((clip) => clip.id).join();
    if (order !== this.#order) {
      this.#order = order;
      classList.toggle("multi", row.clips.length > 1);
      Object.assign(dataset, { id: row.clips[0]!.id, row: row.id, ipctx: shared.ctx });
      this.#bars = new Map(row.clips.map(({ id }) => [id, this.#bars.get(id) ?? new Bar(id)]));
      setChildren(
        this.track,
        [...this.#bars.values()].map((bar) => bar.el),
      );
    }
    for (const clip of row.clips) this.#bars.get(clip.id)!.update(clip, shared);
    markChild(this.el, shared);
  }

  /** Whether the header shows a clip that is no longer the row's active clip, because the playhead has moved. */
  get isOutdated(): boolean {
    if (this.row.clips.length < 2) return false;
    const { host } = this.#shared;
    let isOther = false;
    withCompOfRows({ ...this.#shared, host: { ...host, time: App.state.time } }, () => {
      isOther = activeClip(this.row).id !== this.clip.id;
    });
    return isOther;
  }

  draw(): void {
    withCompOfRows(this.#shared, () => {
      this.#drawHead();
      for (const bar of this.#bars.values()) bar.draw();
    });
  }

  #drawHead(): void {
    let changed = false;
    headCells.each((cell) => {
      changed = this.#refresh(cell) || changed;
    });
    // Don't replace the cells while the user is typing the row's new name.
    if (!changed || this.head.querySelector(".tl-rename")) return;
    const guide = this.head.querySelector(".tl-ipguide");
    const cells = headCells.sorted().map((cell) => this.#cells.get(cell.id)?.el);
    setChildren(
      this.head,
      [guide, ...cells].filter((el) => el instanceof Element),
    );
  }

  #refresh(cell: HeadCell): boolean {
    const text = cell.shows?.(this) ?? String(this.tl.renders);
    if (this.#cells.get(cell.id)?.text === text) return false;
    this.#cells.set(cell.id, { text, el: cell.build(this) });
    return true;
  }
}
