import { util } from "../core/util";
import { noticeList } from "./toast";
import "./job.css";

/** Milliseconds before a notice appears. Shorter work gets no notice. */
const NOTICE_DELAY_MS = 400;

/** A notice with a progress bar for work that goes on in the background. */
export interface Job {
  /** Whether the work has taken long enough for the notice to be visible. */
  readonly shown: boolean;
  /** Updates the progress: what is being done, and the finished share from 0 to 1. */
  step(text: string, fraction: number): void;
  close(): void;
}

/** The titles of the jobs that are running. */
const running = new Map<HTMLElement, string>();

/** Returns the title of a job that is running, or undefined if there is none. */
export const runningJob = (): string | undefined => running.values().next().value;

/** Starts a progress notice. It has a cancel button only if `cancel` is given. */
export function startJob(title: string, cancel?: () => void): Job {
  const text = util.h("span", { class: "job-text" });
  const filled = util.h("div", { class: "svl-bar-in" });
  const stop = util.h("button", { class: "btn small", type: "button", onclick: cancel }, "Hủy");
  const line = util.h("div", { class: "job-line" }, util.h("b", null, title), text, cancel && stop);
  const el = util.h("div", { class: "job" }, line, util.h("div", { class: "svl-bar" }, filled));
  running.set(el, title);
  const timer = setTimeout(() => noticeList().prepend(el), NOTICE_DELAY_MS);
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
      running.delete(el);
      el.remove();
    },
  };
}
