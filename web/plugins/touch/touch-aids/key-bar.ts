/** A bar with actions for the selected keyframes, shown next to them. */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { timelineAt } from "../../../panels/timeline/focus";
import { Projects } from "../../../projects/store/api";
import { deleteOnly } from "../../../shell/commands/targets";
import { refreshSoon } from "./selection";

const ACTS = [
  ["copy", "Sao chép", "keys.copy"],
  ["cut", "Cắt", "keys.cut"],
  ["paste", "Dán", "keys.paste"],
  ["dup", "Nhân đôi", "keys.duplicate"],
  ["del", "Xóa", ""],
] as const;

const WINDOW_MARGIN_PX = 6;
const CHECK_INTERVAL_MS = 300;

interface Bar {
  el: HTMLElement;
  count: HTMLElement;
  paste: HTMLButtonElement;
}

let bar: Bar | null = null;
/**
 * A text made of all values on which the position of the bar with keyframe actions depends. The bar is placed again
 * only if this text changes.
 */
let positionKey = "";

function button([act, label, command]: (typeof ACTS)[number]): HTMLButtonElement {
  const props = { class: "btn svl-kb", type: "button", title: `${label} keyframe`, dataset: { act } };
  const made = util.h("button", props, label);
  App.Touch?._tapBtn(made, () => {
    if (command) App.runCommand(command);
    else deleteOnly("keys");
    App.Timeline?.schedule();
    refreshSoon();
  });
  return made;
}

function build(): Bar {
  const count = util.h("span", { class: "svl-kb-n" });
  const buttons = ACTS.map(button);
  const el = util.h("div", { class: "svl-keybar", dataset: { role: "keybar" } }, count, buttons);
  document.body.append(el);
  return { el, count, paste: buttons[2]! };
}

interface Around {
  left: number;
  top: number;
  right: number;
}

/**
 * Returns the box around the visible selected keyframes in the timeline. Within a row, keyframes are sorted by time,
 * so only the first and last one are measured.
 */
function marksBox(scroll: HTMLElement | undefined): Around | null {
  const marks = [...(scroll?.querySelectorAll(".kf.sel") ?? [])];
  const ends = marks.filter(
    (mark, i) =>
      mark.parentElement !== marks[i - 1]?.parentElement ||
      mark.parentElement !== marks[i + 1]?.parentElement,
  );
  const boxes = ends.map((mark) => mark.getBoundingClientRect()).filter(({ width }) => width);
  if (!boxes.length) return null;
  return {
    left: Math.min(...boxes.map(({ left }) => left)),
    top: Math.min(...boxes.map(({ top }) => top)),
    right: Math.max(...boxes.map(({ right }) => right)),
  };
}

/**
 * Places the bar with the keyframe actions above the selected keyframes. If they are at the timeline's upper edge or
 * not visible, the bar is placed above the timeline.
 */
function place(el: HTMLElement, marks: Around | null, scroll: HTMLElement | undefined): void {
  const width = el.offsetWidth || 360;
  const height = el.offsetHeight || 44;
  const area = scroll?.getBoundingClientRect();
  let [x, y] = [window.innerWidth / 2, window.innerHeight - height - 90];
  if (marks) {
    x = (marks.left + marks.right) / 2;
    y = Math.max(marks.top - height - 12, (area?.top ?? 0) - height - 4);
  } else if (area) {
    x = area.left + area.width / 2;
    y = area.top - height - 6;
  }
  const within = (at: number, size: number, room: number) =>
    util.clamp(at, WINDOW_MARGIN_PX, Math.max(WINDOW_MARGIN_PX, room - size - WINDOW_MARGIN_PX));
  el.style.left = `${within(x - width / 2, width, window.innerWidth)}px`;
  el.style.top = `${within(y, height, window.innerHeight)}px`;
}

export function updateKeyBar(): void {
  const count = App.state.selectedKeys.length;
  const { Touch } = App;
  if (Touch?.on) Touch.renderBar();
  if (!Touch?.on || !count || Projects.homeOpen()) {
    if (bar) bar.el.hidden = true;
    positionKey = "";
    return;
  }
  bar ??= build();
  bar.paste.disabled = !App.KeySel?.hasClip();
  const text = `${count} keyframe`;
  if (bar.count.textContent !== text) bar.count.textContent = text;
  const scroll = timelineAt()?.scroll;
  const marks = marksBox(scroll);
  const at = marks ? [marks.left, marks.top, marks.right].map(Math.round) : "-";
  const newKey = [count, at, window.innerWidth, window.innerHeight, bar.paste.disabled].join();
  bar.el.hidden = false;
  if (newKey === positionKey) return;
  positionKey = newKey;
  place(bar.el, marks, scroll);
}

for (const event of [
  "keys:selected",
  "selection:changed",
  "project:changed",
  "history:changed",
  "ipad:changed",
  "touch:multi",
  "tool:changed",
] as const)
  App.on(event, refreshSoon);

/**
 * Updates the bar with the keyframe actions regularly. Scrolling, zooming and folding rows move the selected
 * keyframes without sending an event.
 */
export function watchMarks(): void {
  setInterval(() => {
    if (App.Touch?.on || (bar && !bar.el.hidden)) updateKeyBar();
  }, CHECK_INTERVAL_MS);
}
