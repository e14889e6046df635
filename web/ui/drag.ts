import { App } from "../core/app";
import type { DragBreak } from "../core/defs";
import { util } from "../core/util";

/** How a drag ended: by releasing the pointer, or interrupted for the reason that `DragBreak` gives. */
export type DragEnding = "release" | DragBreak;

/** Callbacks for a drag, from the press of the pointer to its release. */
export interface DragFollower {
  /**
   * Returns whether the pointer has moved far enough from the press (in pixels) to start a drag. If omitted,
   * the first movement starts it.
   */
  begins?(dx: number, dy: number): boolean;
  /** Called for each pointer movement once the drag has started. */
  move?(event: PointerEvent): void;
  /**
   * Called once, when the pointer is released or the drag is interrupted. `moved` is false if the pointer has never
   * moved far enough to start a drag.
   */
  end?(how: DragEnding, moved: boolean): void;
}

/** The drag that is in progress. */
interface Running {
  /** Identifies the drag. The first drag after the start of the program has the number 1. */
  number: number;
  press: PointerEvent;
  /** The element that receives the pointer's events; undefined if the pressed element handles the drag itself. */
  holder: HTMLElement | undefined;
  stop(why: DragBreak): void;
}

let running: Running | null = null;
let count = 0;

/** Number of the current drag, 0 if there is none. */
export const dragNumber = (): number => running?.number ?? 0;

/**
 * Resolves when no drag is in progress. Await this before an edit at the end of slow work: during a drag, the edit would
 * become part of the drag's undo step.
 */
export async function dragsEnded(): Promise<void> {
  while (running) await new Promise<void>((done) => App.once("drag:ended", () => done()));
}

/**
 * Whether `holder` receives the pointer's events of the running drag. A timeline, for example, must not follow the
 * playhead while the user drags something in it.
 */
export const isDraggedIn = (holder: HTMLElement): boolean => running?.holder === holder;

/**
 * Returns a function that tells whether the layers of the open composition have been replaced since this
 * call.
 */
function watchLayers(): () => boolean {
  if (!App.project) return () => false;
  const { openId, layers } = App.project;
  return () => App.project.comps.get(openId)?.layers !== layers;
}

/** Ends the drag of this pointer, if there is one, and undoes what the drag has changed. */
export function cancelDrag(pointerId: number): void {
  if (running?.press.pointerId === pointerId) running.stop("cancel");
}

/** Whether the browser may scroll the page with a finger that was pressed on this element. */
function canScroll(target: EventTarget | null): boolean {
  for (let at = target instanceof Element ? target : null; at; at = at.parentElement)
    if (getComputedStyle(at).touchAction === "none") return false;
  return true;
}

/** Maximum distance in pixels that a finger moves before the browser decides whether to scroll. */
const SCROLL_START_PX = 30;

/**
 * Whether the browser cancelled the pointer in order to scroll. Chromium reports the position (0, 0) in this case.
 */
function isScrollStart(press: PointerEvent, { clientX: x, clientY: y }: PointerEvent): boolean {
  return (!x && !y) || Math.hypot(x - press.clientX, y - press.clientY) < SCROLL_START_PX;
}

/**
 * The system can cancel the pointer during a drag. Returns how the drag then ends. If the user scrolls the page, the
 * drag's changes are undone ("cancel"). Otherwise they stay ("interrupt"), for example if a phone call covers the page.
 */
export const breakOf = (press: PointerEvent, event: PointerEvent): DragBreak =>
  canScroll(press.target) && isScrollStart(press, event) ? "cancel" : "interrupt";

/**
 * Starts a drag with `press`; only one drag can run at a time. Escape, undo, a change of tool and opening another
 * document interrupt the drag and call `broken`.
 *
 * Returns a function that ends the drag. Call it when the pointer is released, or with the reason if something else has
 * interrupted the drag. Returns null if the press can't drag: a second finger, or a palm resting beside the pen.
 */
export function holdDrag(
  press: PointerEvent,
  broken: (why: DragBreak) => void,
  holder?: HTMLElement,
): ((how?: DragEnding) => void) | null {
  if (running) {
    const { pointerType } = running.press;
    const again = press.pointerType === pointerType && press.isPrimary;
    // A pen replaces a touch drag: the touch was the palm, which lands before the pen.
    const penComes = press.pointerType === "pen" && pointerType === "touch";
    if (!again && !penComes) return null;
    // `again` is true if the same pointer is pressed a second time because its release was lost. "interrupt" then
    // keeps the changes of the old drag. In all other cases "cancel" undoes them.
    running.stop(again ? "interrupt" : "cancel");
  }
  const listening = new AbortController();
  const { signal } = listening;
  const release = (how?: DragEnding) => {
    listening.abort();
    for (const off of subscriptions) off();
    if (running !== drag) return;
    running = null;
    App.emit("drag:ended", { cancelled: how === "cancel" });
  };
  const stop = (why: DragBreak) => {
    if (signal.aborted) return;
    release(why);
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
  // If the window loses the focus, it may never learn that the pointer was released.
  window.addEventListener("blur", interrupt, { signal });
  const drag: Running = { number: ++count, press, holder, stop };
  running = drag;
  return release;
}

function capture(holder: HTMLElement, { pointerId }: PointerEvent): void {
  try {
    holder.setPointerCapture(pointerId);
  } catch {
    // Capturing fails if the pointer no longer exists. The event for its release still arrives.
  }
}

/**
 * Follows a pointer from its press to its release, also outside the window and while the page below is
 * redrawn.
 *
 * `holder` receives the pointer's events, because the pressed element may be removed during the drag.
 */
export function followPointer(holder: HTMLElement, press: PointerEvent, follower: DragFollower): void {
  const listening = new AbortController();
  const { signal } = listening;
  let moved = false;

  const finish = (how: DragEnding) => {
    if (signal.aborted) return;
    listening.abort();
    release?.(how);
    holder.style.cursor = "";
    if (holder.hasPointerCapture(press.pointerId)) holder.releasePointerCapture(press.pointerId);
    follower.end?.(how, moved);
  };
  const begin = () => {
    moved = true;
    // With this call, `isDouble` forgets the press. Otherwise a press that became a drag would count as the first
    // click of a double click.
    util.isDouble("drag");
    capture(holder, press);
    // The cursor is set only now, because reading the computed style right after the press would make the browser
    // restyle the page.
    holder.style.cursor = getComputedStyle(press.target as Element).cursor;
  };
  const move = (event: PointerEvent) => {
    const [dx, dy] = [event.clientX - press.clientX, event.clientY - press.clientY];
    if (!moved && (follower.begins?.(dx, dy) ?? true)) begin();
    if (moved) follower.move?.(event);
  };
  const ifSamePointer = (handle: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerId === press.pointerId) handle(event);
  };

  const release = holdDrag(press, finish, holder);
  if (!release) return;
  const interrupt = ifSamePointer(() => finish("interrupt"));
  const onPointerCancel = ifSamePointer((event) => finish(breakOf(press, event)));
  const options = { capture: true, signal };
  window.addEventListener("pointermove", ifSamePointer(move), options);
  window.addEventListener(
    "pointerup",
    ifSamePointer(() => finish("release")),
    options,
  );
  window.addEventListener("pointercancel", onPointerCancel, options);
  // Touch presses are captured by the pressed element first. When a child of `holder` loses the capture to
  // `holder`, the drag goes on.
  holder.addEventListener("lostpointercapture", (event) => event.target === holder && interrupt(event), {
    signal,
  });
  // The mouse pointer is captured only when a drag starts, so that plain clicks reach the pressed element.
  if (press.pointerType !== "mouse") capture(holder, press);
}
