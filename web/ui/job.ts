import { util } from "../core/util";
import { noticeList } from "./toast";
import "./job.css";

/** What is over by then needs no notice. */
const SHORT = 400;

/** Tells of work that goes on while the user does, in the corner of the messages. */
export interface Job {
  /** Whether it has taken long enough to be shown. */
  readonly shown: boolean;
  /** Where the work is: what it is doing, and the part that is done. */
  step(text: string, fraction: number): void;
  close(): void;
}

/** Without `cancel` the work can't be stopped. */
export function startJob(title: string, cancel?: () => void): Job {
  const text = util.h("span", { class: "job-text" });
  const filled = util.h("div", { class: "svl-bar-in" });
  const stop = util.h("button", { class: "btn small", type: "button", onclick: cancel }, "Hủy");
  const line = util.h("div", { class: "job-line" }, util.h("b", null, title), text, cancel && stop);
  const el = util.h("div", { class: "job" }, line, util.h("div", { class: "svl-bar" }, filled));
  const timer = setTimeout(() => noticeList().prepend(el), SHORT);
  return {
    get shown() {
      return el.isConnected;
    },
    step(what, fraction) {
      text.textContent = what;
      text.title = what;
      filled.style.width = `${Math.round(util.clamp(fraction, 0, 1) * 100)}%`;
    },
    close() {
      clearTimeout(timer);
      el.remove();
    },
  };
}
