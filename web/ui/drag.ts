import { App } from "../core/app";
import type { DragBreak } from "../core/defs";
import { util } from "../core/util";

/** How a drag ended: let go, or broken off as `DragBreak` says. */
export type DragEnding = "release" | DragBreak;

/** What follows a pointer from its press on. */
export interface DragFollower {
  /** Whether the pointer, so many pixels from the press, has gone far enough to mean a drag; without it at once. */
  begins?(dx: number, dy: number): boolean;
  /** Called for each motion from the beginning of the drag on. */
  move?(event: PointerEvent): void;
  /** Called once in any case; `moved` tells whether the drag ever began. */
  end?(how: DragEnding, moved: boolean): void;
}

interface Running {
  number: number;
  press: PointerEvent;
  stop(why: DragBreak): void;
}

let running: Running | null = null;
let count = 0;

/** The number of the drag under way, 0 without one: edits made during one drag belong together. */
export const dragNumber = (): number => running?.number ?? 0;

/** Tells later whether the composition's layers have been exchanged by someone who did not say so before. */
function watchLayers(): () => boolean {
  if (!App.project) return () => false;
  const { openId, layers } = App.project;
  return () => App.project.comps.get(openId)?.layers !== layers;
}

/**
 * Makes a press the drag under way, of which there is one at a time: null for the second finger, and for the hand
 * that lies down beside the pen. Escape, undo, another tool and another document break it off. The answer ends it;
 * whoever hears the pointer calls it at the release.
 */
export function holdDrag(press: PointerEvent, broken: (why: DragBreak) => void): (() => void) | null {
  if (running) {
    const { pointerType } = running.press;
    const again = press.pointerType === pointerType && press.isPrimary;
    // The hand that lies down before its pen drags nothing.
    const penComes = press.pointerType === "pen" && pointerType === "touch";
    if (!again && !penComes) return null;
    // Or the release of the drag before never arrived.
    running.stop("cancel");
  }
  const listening = new AbortController();
  const { signal } = listening;
  const release = () => {
    listening.abort();
    for (const off of subscriptions) off();
    if (running !== drag) return;
    running = null;
    App.emit("drag:ended");
  };
  const stop = (why: DragBreak) => {
    if (signal.aborted) return;
    release();
    broken(why);
  };
  const key = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    event.stopImmediatePropagation();
    stop("cancel");
  };
  const interrupt = () => stop("interrupt");
  const exchanged = watchLayers();
  const subscriptions = [
    App.on("drag:interrupt", interrupt),
    App.on("comp:changed", () => exchanged() && interrupt()),
    App.on("project:changed", () => exchanged() && interrupt()),
  ];
  window.addEventListener("keydown", key, { capture: true, signal });
  // The window may never hear of the release.
  window.addEventListener("blur", interrupt, { signal });
  const drag: Running = { number: ++count, press, stop };
  running = drag;
  return release;
}

function capture(holder: HTMLElement, { pointerId }: PointerEvent): void {
  try {
    holder.setPointerCapture(pointerId);
  } catch {
    // A pointer that is already gone cannot be captured; its release still comes.
  }
}

/**
 * Follows the pointer from a press to its release, wherever it goes and whatever is redrawn under it:
 * `holder` receives its events, as the pressed element may go.
 */
export function followPointer(holder: HTMLElement, press: PointerEvent, follower: DragFollower): void {
  const listening = new AbortController();
  const { signal } = listening;
  let moved = false;

  const finish = (how: DragEnding) => {
    if (signal.aborted) return;
    listening.abort();
    release?.();
    holder.style.cursor = "";
    if (holder.hasPointerCapture(press.pointerId)) holder.releasePointerCapture(press.pointerId);
    follower.end?.(how, moved);
  };
  const begin = () => {
    moved = true;
    // A press that became a drag is no first half of a double press.
    util.isDouble("drag");
    capture(holder, press);
    // Asked only now: right after a press the page would have to be styled anew for it.
    holder.style.cursor = getComputedStyle(press.target as Element).cursor;
  };
  const move = (event: PointerEvent) => {
    const [dx, dy] = [event.clientX - press.clientX, event.clientY - press.clientY];
    if (!moved && (follower.begins?.(dx, dy) ?? true)) begin();
    if (moved) follower.move?.(event);
  };
  const ours = (handle: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerId === press.pointerId) handle(event);
  };

  const release = holdDrag(press, finish);
  if (!release) return;
  const cancel = ours(() => finish("cancel"));
  const options = { capture: true, signal };
  window.addEventListener("pointermove", ours(move), options);
  window.addEventListener(
    "pointerup",
    ours(() => finish("release")),
    options,
  );
  window.addEventListener("pointercancel", cancel, options);
  // Taken from a part of the holder, which a finger's press belongs to at first, it is not lost.
  holder.addEventListener("lostpointercapture", (event) => event.target === holder && cancel(event), {
    signal,
  });
  // A mouse is held only once it drags, so that its clicks reach what was pressed.
  if (press.pointerType !== "mouse") capture(holder, press);
}
