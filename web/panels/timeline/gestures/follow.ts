import { App } from "../../../core/app";

/** How a drag ended: let go, given up, or because another document stands in the place of the dragged one. */
export type Ending = "release" | "cancel" | "replaced";

export interface Follower {
  /** Whether the pointer, so many pixels from the press, has gone far enough to mean a drag. */
  begins(dx: number, dy: number): boolean;
  /** Called for each motion from the beginning of the drag on. */
  move(event: PointerEvent): void;
  /** Called once in any case; `moved` tells whether the drag ever began. */
  end(how: Ending, moved: boolean): void;
}

let finishRunning: ((how: Ending) => void) | null = null;

/** Tells later whether undo, a new project or loading has exchanged the composition's layers. */
function watchDocument(): () => boolean {
  const { openId, layers } = App.project;
  return () => App.project.comps.get(openId)?.layers !== layers;
}

function hold(holder: HTMLElement, press: PointerEvent): void {
  try {
    holder.setPointerCapture(press.pointerId);
  } catch {
    // A pointer that is already gone cannot be captured; its release still comes.
  }
}

/**
 * Follows the pointer from a press to its release, wherever it goes and whatever is redrawn under it:
 * `holder` receives its events, as the pressed element may go.
 * Only one gesture runs at a time: a second finger starts none.
 */
export function followPointer(holder: HTMLElement, press: PointerEvent, follower: Follower): void {
  if (finishRunning && !press.isPrimary) return;
  // A new first finger, or the mouse pressed again: the last release went to another window.
  finishRunning?.("release");

  const listening = new AbortController();
  const replaced = watchDocument();
  let moved = false;

  const finish = (how: Ending) => {
    if (listening.signal.aborted) return;
    listening.abort();
    finishRunning = null;
    for (const stop of subscriptions) stop();
    holder.style.cursor = "";
    if (holder.hasPointerCapture(press.pointerId)) holder.releasePointerCapture(press.pointerId);
    follower.end(how, moved);
  };
  const begin = () => {
    moved = true;
    // A press that became a drag is no first half of a double press.
    App.util.isDouble("drag");
    hold(holder, press);
    // Asked only now: right after a press the page would have to be styled anew for it.
    holder.style.cursor = getComputedStyle(press.target as Element).cursor;
  };
  const move = (event: PointerEvent) => {
    const far = () => follower.begins(event.clientX - press.clientX, event.clientY - press.clientY);
    if (!moved && far()) begin();
    if (moved) follower.move(event);
  };
  const settle = () => finish(replaced() ? "replaced" : "release");
  const key = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    event.stopImmediatePropagation();
    finish("cancel");
  };

  const options = { capture: true, signal: listening.signal };
  const ours = (handle: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerId === press.pointerId) handle(event);
  };
  window.addEventListener("pointermove", ours(move), options);
  window.addEventListener("pointerup", ours(settle), options);
  holder.addEventListener("lostpointercapture", ours(settle), { signal: listening.signal });
  window.addEventListener(
    "pointercancel",
    ours(() => finish("cancel")),
    options,
  );
  window.addEventListener("keydown", key, options);
  window.addEventListener("blur", settle, { signal: listening.signal });
  const subscriptions = [
    App.on("comp:changed", settle),
    App.on("project:changed", () => replaced() && finish("replaced")),
  ];
  finishRunning = finish;
  // A mouse is held only once it drags, so that its clicks reach what was pressed.
  if (press.pointerType !== "mouse") hold(holder, press);
}
