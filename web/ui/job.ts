import { util } from "../core/util";
import { noticeList } from "./toast";
import "./job.css";

/** Milliseconds before a notice appears. Shorter work gets no notice. */
const NOTICE_DELAY_MS = 400;

/**
 * Minimum milliseconds between two changes of a notice. After each change the browser lays out and draws the page
 * again, which takes a while in large projects and would slow down the work itself.
 */
const CHANGE_INTERVAL_MS = 200;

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

/** Returns a function that calls `change` soon, but at most once in `CHANGE_INTERVAL_MS`. */
function notTooOften(change: () => void) {
  let changedAt = Number.NEGATIVE_INFINITY;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const now = () => {
    timer = undefined;
    changedAt = performance.now();
    change();
  };
  return {
    run() {
      timer ??= setTimeout(now, changedAt + CHANGE_INTERVAL_MS - performance.now());
    },
    stop: () => clearTimeout(timer),
  };
}

/** Starts a progress notice. It has a cancel button only if `cancel` is given. */
export function startJob(title: string, cancel?: () => void): Job {
  const text = util.h("span", { class: "job-text" });
  const filled = util.h("div", { class: "svl-bar-in" });
  const stop = util.h("button", { class: "btn small", type: "button", onclick: cancel }, "Hủy");
  const line = util.h("div", { class: "job-line" }, util.h("b", null, title), text, cancel && stop);
  const el = util.h("div", { class: "job" }, line, util.h("div", { class: "svl-bar" }, filled));
  running.set(el, title);
  const timer = setTimeout(() => noticeList().prepend(el), NOTICE_DELAY_MS);
  let progress = { what: "", fraction: 0 };
  const change = notTooOften(() => {
    const { what, fraction } = progress;
    text.textContent = what;
    text.title = what;
    filled.style.width = `${Math.round(util.clamp(fraction, 0, 1) * 100)}%`;
  });
  return {
    get shown() {
      return el.isConnected;
    },
    step(what, fraction) {
      progress = { what, fraction };
      change.run();
    },
    close() {
      clearTimeout(timer);
      change.stop();
      running.delete(el);
      el.remove();
    },
  };
}
