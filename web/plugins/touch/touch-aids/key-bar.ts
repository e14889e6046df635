/** What can be done with the selected keyframes, beside them. */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { timelineAt } from "../../../panels/timeline/focus";
import { refreshSoon } from "./selection";

const ACTS = [
  ["copy", "Sao chép", "keys.copy"],
  ["cut", "Cắt", "keys.cut"],
  ["paste", "Dán", "keys.paste"],
  ["dup", "Nhân đôi", "keys.duplicate"],
  ["del", "Xóa", ""],
] as const;

const EDGE = 6;
const EVERY = 300;

interface Bar {
  el: HTMLElement;
  count: HTMLElement;
  paste: HTMLButtonElement;
}

let bar: Bar | null = null;
/** What the last place was found from. */
let shows = "";

function button([act, label, command]: (typeof ACTS)[number]): HTMLButtonElement {
  const props = { class: "btn svl-kb", type: "button", title: `${label} keyframe`, dataset: { act } };
  const made = util.h("button", props, label);
  App.Touch?._tapBtn(made, () => {
    if (command) App.runCommand(command);
    else App.Touch?.deleteSelected?.();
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

/** Around the marks of the selected keyframes; those out of sight have none. */
function marksBox(scroll: HTMLElement | undefined): Around | null {
  const box = { left: Infinity, top: Infinity, right: -Infinity };
  for (const mark of scroll?.querySelectorAll(".kf.sel") ?? []) {
    const { left, top, right, width } = mark.getBoundingClientRect();
    if (!width) continue;
    box.left = Math.min(box.left, left);
    box.top = Math.min(box.top, top);
    box.right = Math.max(box.right, right);
  }
  return box.left < Infinity ? box : null;
}

/** Above the keyframes, or above the timeline when they are at its upper end or out of sight. */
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
    util.clamp(at, EDGE, Math.max(EDGE, room - size - EDGE));
  el.style.left = `${within(x - width / 2, width, window.innerWidth)}px`;
  el.style.top = `${within(y, height, window.innerHeight)}px`;
}

export function updateKeyBar(): void {
  const count = App.state.selectedKeys.length;
  const { Touch } = App;
  if (Touch?.on) Touch.renderBar();
  if (!Touch?.on || !count || App.Projects.homeOpen()) {
    if (bar) bar.el.hidden = true;
    shows = "";
    return;
  }
  bar ??= build();
  bar.paste.disabled = !App.KeySel?.hasClip();
  const text = `${count} keyframe`;
  if (bar.count.textContent !== text) bar.count.textContent = text;
  const scroll = timelineAt()?.scroll;
  const marks = marksBox(scroll);
  const at = marks ? [marks.left, marks.top, marks.right].map(Math.round) : "-";
  const now = [count, at, window.innerWidth, window.innerHeight, bar.paste.disabled].join();
  bar.el.hidden = false;
  if (now === shows) return;
  shows = now;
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

/** Scrolling, zooming and folded rows move the marks, and nobody tells of it. */
export function watchMarks(): void {
  setInterval(() => {
    if (App.Touch?.on || (bar && !bar.el.hidden)) updateKeyBar();
  }, EVERY);
}
