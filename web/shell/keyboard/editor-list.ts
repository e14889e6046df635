import { reg } from "../../core/registry";
import { util } from "../../core/util";
import { Keyboard, type KeymapItem } from "./api";

/** The shortcut that is being recorded. `slot` is its position among the command's shortcuts; −1 adds one. */
export interface Recording {
  id: string;
  slot: number;
  /**
   * Set if the pressed key already belongs to another command (`other`). The user then chooses which command gets the
   * key.
   */
  conflict: { combo: string; other: string } | null;
}

/**
 * Callbacks of the buttons in the list of shortcuts. `slot`: position of the shortcut among the shortcuts of the
 * command `id`.
 */
export interface ListActions {
  record(id: string, slot: number): void;
  remove(id: string, slot: number): void;
  reset(id: string): void;
  /**
   * Called when the pressed key already belongs to another command. "swap": the two commands exchange their keys.
   * "take": the other command loses the key.
   */
  settle(how: "swap" | "take"): void;
  cancel(): void;
}

export const commandLabel = (id: string): string => reg.commands.get(id)?.label || id;

const button = (cls: string, text: string, title: string, onclick: () => void) =>
  util.h("button", { class: cls, type: "button", title, onclick }, text);

const waiting = (recording: Recording): string => recording.conflict?.combo ?? "Nhấn phím mới...";

function chip(item: KeymapItem, slot: number, recording: Recording | null, actions: ListActions) {
  const active = recording?.slot === slot;
  return util.h(
    "span",
    { class: active ? "km-chip on" : "km-chip" },
    button("km-key", active ? waiting(recording) : item.keys[slot], "Bấm để đổi phím", () =>
      actions.record(item.id, slot),
    ),
    button("km-remove", "×", "Gỡ phím này", () => actions.remove(item.id, slot)),
  );
}

function row(item: KeymapItem, recording: Recording | null, actions: ListActions): HTMLElement {
  const { id, keys, defaults, custom } = item;
  const marks = `${recording ? " recording" : ""}${custom ? " custom" : ""}`;
  const back = `Về phím mặc định (${defaults.join(" / ") || "không có"})`;
  return util.h(
    "div",
    { class: `km-row${marks}`, "data-cmd": id },
    util.h("span", { class: "km-label", title: id }, item.label),
    util.h(
      "span",
      { class: "km-keys" },
      keys.map((_, slot) => chip(item, slot, recording, actions)),
      !keys.length && !recording && util.h("span", { class: "hint" }, "(chưa gán)"),
      recording?.slot === -1 && util.h("span", { class: "km-chip on km-new" }, waiting(recording)),
    ),
    button("km-tool", "+", "Thêm phím phụ", () => actions.record(id, -1)),
    button("km-tool km-reset", "↺", back, () => actions.reset(id)),
  );
}

function conflictBox({ conflict }: Recording, actions: ListActions): HTMLElement | null {
  if (!conflict) return null;
  const { combo, other } = conflict;
  return util.h(
    "div",
    { class: "km-conflict", role: "alert" },
    util.h("span", null, `⚠ Phím ${combo} đang dùng cho "${commandLabel(other)}". `),
    button("btn small", "Hoán đổi", "Lệnh kia nhận phím cũ của lệnh này", () => actions.settle("swap")),
    button("btn small", "Chiếm phím", "Gỡ phím khỏi lệnh kia", () => actions.settle("take")),
    util.h("button", { class: "btn small", type: "button", onclick: () => actions.cancel() }, "Hủy"),
  );
}

function matches({ label, id, keys }: KeymapItem, query: string): boolean {
  return [label, id, ...keys].some((text) => text.toLowerCase().includes(query));
}

/** Rebuilds the list of shortcuts and keeps its scroll position. */
export function renderList(
  list: HTMLElement,
  query: string,
  recording: Recording | null,
  actions: ListActions,
): void {
  const top = list.scrollTop;
  const wanted = query.toLowerCase();
  const rows: (HTMLElement | null)[] = [];
  for (const { category, items } of Keyboard.groups()) {
    const kept = items.filter((item) => matches(item, wanted));
    if (kept.length) rows.push(util.h("h3", { class: "km-group" }, category));
    for (const item of kept) {
      const own = recording?.id === item.id ? recording : null;
      rows.push(row(item, own, actions), own && conflictBox(own, actions));
    }
  }
  if (!rows.length) rows.push(util.h("p", { class: "hint" }, "Không có lệnh nào khớp."));
  list.replaceChildren(...rows.filter((element) => element !== null));
  list.scrollTop = top;
  // If the new shortcut already belongs to another command, the list asks what to do. Scroll to this question,
  // because it may be outside the visible part.
  list.querySelector(".km-conflict")?.scrollIntoView({ block: "nearest" });
}
