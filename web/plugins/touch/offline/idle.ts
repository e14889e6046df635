import { App } from "../../../core/app";
import { stepsTaken } from "../../../core/movement";
import { History } from "../../../model/history/api";
import { ProjectFile } from "../../../projects/file/api";
import { isAsking } from "../../../projects/file/work";
import { escapeHandlers } from "../../../shell/keyboard/api";
import { leaveReason } from "../../../shell/leave";
import { isTypingNow } from "../../../ui/typing";
import { PWA } from "../offline-api";

/** Events that show that somebody uses the program. The last two occur when the user returns from another tab. */
const SIGNS_OF_USE = ["pointerdown", "pointermove", "wheel", "keydown", "focus", "visibilitychange"];

/**
 * `isIdle` is called every second, and once a minute while the page is hidden. If more than this many milliseconds pass
 * between two calls, the computer was asleep, and the user has just woken it.
 */
const SLEEP_MS = 150_000;

/**
 * Whether a reload of the page would harm the user now: changes aren't saved, something is still running, or a
 * message hasn't been read yet.
 */
const isOccupied = (): boolean =>
  App.state.dirty ||
  ProjectFile.turn() !== "yes" ||
  isAsking() ||
  leaveReason() !== undefined ||
  escapeHandlers.first((handler) => handler.isUnderWay?.()) !== undefined ||
  isTypingNow() ||
  document.querySelector(".dlg-overlay, .notice") !== null;

const canUndoOrRedo = () => History.undoStack.length + History.redoStack.length > 0;

export interface IdleWatch {
  /** Whether the user has touched neither mouse, pen, screen nor keys for `PWA.IDLE_S`. */
  isAway(): boolean;
  /**
   * Whether the user has been away, and the program has had nothing to do, for at least `PWA.IDLE_S`. If steps can be
   * undone or redone, `PWA.IDLE_WITH_UNDO_S` applies instead. Call this about once a second, because work that has
   * begun and ended between two calls isn't always noticed.
   */
  isIdle(): boolean;
  stop(): void;
}

/** Watches from now on whether the program is in use. */
export function watchIdle(): IdleWatch {
  let touchedAt = performance.now();
  let busyAt = touchedAt;
  let askedAt = touchedAt;
  let steps = stepsTaken();
  const noteInput = () => {
    touchedAt = performance.now();
  };
  const isLongAgo = (time: number, seconds = PWA.IDLE_S) => performance.now() - time >= seconds * 1000;
  for (const type of SIGNS_OF_USE) window.addEventListener(type, noteInput, { capture: true, passive: true });
  return {
    isAway: () => isLongAgo(touchedAt),
    isIdle() {
      if (performance.now() - askedAt > SLEEP_MS) noteInput();
      askedAt = performance.now();
      if (isOccupied() || steps !== stepsTaken()) busyAt = performance.now();
      steps = stepsTaken();
      const seconds = canUndoOrRedo() ? PWA.IDLE_WITH_UNDO_S : PWA.IDLE_S;
      return isLongAgo(Math.max(touchedAt, busyAt), seconds);
    },
    stop() {
      for (const type of SIGNS_OF_USE) window.removeEventListener(type, noteInput, { capture: true });
    },
  };
}
