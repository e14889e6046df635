import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Inplace } from "../../../model/inplace/api";
import { Tracks } from "../../../model/tracks/api";
import { UI } from "../../../ui/api";
import { refreshView } from "../playhead";
import type { Timeline } from "../timeline";

const NOT_SHOWN = "Không thấy clip trên timeline (đang bị giấu hoặc nằm ngoài vùng nhìn)";

/** The layer rows of the composition being edited, top to bottom. */
export function rowEls(tl: Timeline): HTMLElement[] {
  return [...tl.rows.querySelectorAll<HTMLElement>(".tl-row.layer")].filter(Inplace.rowInCtx);
}

/** Scrolls a row into view, then what lies in it: only a row in view has its content. */
function reveal(tl: Timeline, row: HTMLElement, part = row): void {
  for (const el of new Set([row, part])) {
    el.scrollIntoView({ block: "nearest", inline: "nearest" });
    refreshView(tl);
  }
}

/** Puts a text box in the place of `shown`, which comes back when the writing ends. */
function editInline(tl: Timeline, shown: HTMLElement, cls: string, commit: (text: string) => void): void {
  const box = util.h("input", { class: `f-input ${cls}`, type: "text", value: shown.textContent });
  // In an element that can be dragged the mouse would not select text.
  const dragged = shown.closest<HTMLElement>(".tl-head");
  if (dragged) dragged.draggable = false;
  let done = false;
  const finish = (ok: boolean) => {
    if (done) return;
    done = true;
    if (dragged) dragged.draggable = true;
    const text = box.value.trim();
    if (ok && text) commit(text);
    if (box.isConnected) box.replaceWith(shown);
    tl.api.schedule();
  };
  box.addEventListener("keydown", (event) => {
    event.stopPropagation();
    // Enter also ends the composing of a letter with its marks.
    if (event.isComposing) return;
    if (event.key === "Enter") finish(true);
    else if (event.key === "Escape") finish(false);
  });
  for (const press of ["pointerdown", "mousedown", "dblclick"]) {
    box.addEventListener(press, (event) => event.stopPropagation());
  }
  box.addEventListener("blur", () => finish(true));
  shown.replaceWith(box);
  box.focus();
  box.select();
}

/** Gives clips a name, as one step; those that are gone meanwhile are left out. */
function nameClips(ids: readonly string[], name: string): void {
  App.edit("Đổi tên clip", () => {
    for (const id of ids) {
      const layer = App.getLayer(id);
      if (layer) layer.name = name;
    }
  });
}

export function renameClip(tl: Timeline, layerId: string): boolean {
  if (!App.getLayer(layerId)) return false;
  const bar = tl.rows.querySelector<HTMLElement>(`.tl-bar[data-id="${CSS.escape(layerId)}"]`);
  if (bar) reveal(tl, bar.closest<HTMLElement>(".tl-row")!, bar);
  const label = bar?.querySelector<HTMLElement>(".tl-bar-label");
  if (!label) {
    UI.toast(NOT_SHOWN, "warn");
    return false;
  }
  editInline(tl, label, "tl-rename-bar", (name) => nameClips([layerId], name));
  return true;
}

export function renameRow(tl: Timeline, rowId: string): boolean {
  const row = Tracks.rowById(rowId);
  const el = row && rowEls(tl).find((one) => one.dataset.row === rowId);
  if (!el) return false;
  reveal(tl, el);
  const name = el.querySelector<HTMLElement>(".tl-name");
  if (!name) return false;
  const shared = row.clips.every((clip) => clip.name === row.clips[0]!.name);
  const ids = row.clips.map((clip) => clip.id);
  editInline(tl, name, "tl-rename", (text) => {
    if (shared && !Tracks.hasCustomName(rowId)) nameClips(ids, text);
    else {
      App.edit("Đổi tên hàng", () => {
        Tracks.setRowName(rowId, text);
      });
    }
  });
  return true;
}
