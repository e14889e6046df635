import { App } from "../../../core/app";
import { stepsTaken } from "../../../core/movement";
import { ProjectFile } from "../../../projects/file/api";
import { isTyping } from "../../../shell/keyboard/focus";
import { leaveReason } from "../../../shell/leave";
import { PWA } from "../offline-api";

const INPUT = ["pointerdown", "pointermove", "wheel", "keydown"];

/**
 * Whether a reload of the page would interrupt something now, or lose changes that could not be saved or a message that
 * nobody has read yet.
 */
const isOccupied = (): boolean =>
  App.state.dirty ||
  ProjectFile.turn() !== "yes" ||
  leaveReason() !== undefined ||
  isTyping(document.activeElement) ||
  document.querySelector(".dlg-overlay, .notice") !== null;

export interface IdleWatch {
  /** Whether the user has touched neither mouse, pen, screen nor keys for `PWA.IDLE_S`. */
  isAway(): boolean;
  /**
   * Whether the user is away, and the program had nothing to do for just as long. Call this about once a second,
   * because work that has begun and ended between two calls isn't always noticed.
   */
  isIdle(): boolean;
  stop(): void;
}

/** Watches from now on whether the program is in use. */
export function watchIdle(): IdleWatch {
  let touchedAt = performance.now();
  let busyAt = touchedAt;
  let steps = stepsTaken();
  const noteInput = () => {
    touchedAt = performance.now();
  };
  const isLongAgo = (time: number) => performance.now() - time >= PWA.IDLE_S * 1000;
  for (const type of INPUT) window.addEventListener(type, noteInput, { capture: true, passive: true });
  return {
    isAway: () => isLongAgo(touchedAt),
    isIdle() {
      if (isOccupied() || steps !== stepsTaken()) busyAt = performance.now();
      steps = stepsTaken();
      return isLongAgo(Math.max(touchedAt, busyAt));
    },
    stop() {
      for (const type of INPUT) window.removeEventListener(type, noteInput, { capture: true });
    },
  };
}
