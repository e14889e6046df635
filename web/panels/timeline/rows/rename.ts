import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Inplace } from "../../../model/inplace/api";
import { Tracks } from "../../../model/tracks/api";
import { UI } from "../../../ui/api";
import { onLeave, typeNow } from "../../../ui/focus-now";
import { refreshView } from "../playhead";
import type { Timeline } from "../timeline";

const NOT_SHOWN = "Không thấy clip trên timeline (đang bị giấu hoặc nằm ngoài vùng nhìn)";

/** Returns the elements of the layer rows that belong to the edited composition, from top to bottom. */
export function rowEls(tl: Timeline): HTMLElement[] {
  return [...tl.rows.querySelectorAll<HTMLElement>(".tl-row.layer")].filter(Inplace.rowInCtx);
}

/**
 * Scrolls the timeline to a row, then to the element `part` inside this row, such as the bar of a clip. The browser
 * only knows the position of `part` once the row is visible.
 */
function scrollToRow(tl: Timeline, row: HTMLElement, part = row): void {
  for (const el of new Set([row, part])) {
    el.scrollIntoView({ block: "nearest", inline: "nearest" });
    refreshView(tl);
  }
}

/** Replaces the element `shown` by a text box until the user has finished typing. */
function editInline(
  tl: Timeline,
  shown: HTMLElement,
  className: string,
  commit: (text: string) => void,
): void {
  const box = util.h("input", { class: `f-input ${className}`, type: "text", value: shown.textContent });
  // The row header can be dragged, which would prevent selecting text with the mouse. Turn this off while the text
  // box is open.
  const dragged = shown.closest<HTMLElement>(".tl-head");
  if (dragged) dragged.draggable = false;
  let done = false;
  const apply = () => {
    const text = box.value.trim();
    if (text) commit(text);
  };
  const finish = (ok: boolean) => {
    if (done) return;
    done = true;
    if (dragged) dragged.draggable = true;
    if (ok) apply();
    if (box.isConnected) box.replaceWith(shown);
    tl.api.schedule();
  };
  box.addEventListener("keydown", (event) => {
    event.stopPropagation();
    // While a Vietnamese letter is being composed, Enter only completes that letter.
    if (event.isComposing) return;
    if (event.key === "Enter") finish(true);
    else if (event.key === "Escape") finish(false);
  });
  for (const press of ["pointerdown", "mousedown", "dblclick"]) {
    box.addEventListener(press, (event) => event.stopPropagation());
  }
  onLeave(box, (stays) => (stays ? apply() : finish(true)));
  shown.replaceWith(box);
  typeNow(box);
}

/** Renames clips as one undo step. Clips that were deleted in the meantime are skipped. */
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
  if (bar) scrollToRow(tl, bar.closest<HTMLElement>(".tl-row")!, bar);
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
  scrollToRow(tl, el);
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
