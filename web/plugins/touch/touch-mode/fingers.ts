/** Handles finger gestures on the picture. Events of pens and mice are passed on to the tools. */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { History, type HistoryEntry } from "../../../model/history/api";
import { type InputKind, Viewer } from "../../../panels/viewer/api";
import { firstInput } from "../../../ui/first-input";
import { inOrder } from "../../../ui/input-order";
import { Touch } from "../touch-mode-api";
import { isPenHand, undoPalmTouches } from "./palm";
import { grabPicture, MAX_UPRIGHT_DEGREES } from "./pinch";
import { openViewerMenu } from "./viewer-menu";

/**
 * A finger starts to use the current tool after this time in milliseconds, or after moving this many pixels. The
 * delay leaves time for a second finger, which starts a zoom.
 */
const TOOL_DELAY_MS = 90;
const TOOL_MOVE_PX = 6;
/**
 * Milliseconds within which a second finger or the pen undoes everything that the first finger has done with the
 * tool.
 */
const UNINTENDED_MS = 300;
/**
 * When the pen comes near, the system cancels the touches of the resting hand. The first event of the pen follows
 * within this time in milliseconds.
 */
const PEN_FOLLOWS_MS = 100;
const LONG_PRESS_MS = 550;
const MAX_TAP_MOVE_PX = 9;
const MAX_TAP_MS = 380;

interface Finger {
  x: number;
  y: number;
  x0: number;
  y0: number;
}

/** A finger that uses the current tool. */
interface ToolFinger {
  id: number;
  time: number;
  /** The newest undo step before the finger was pressed. If the touch was unintended, all later steps are undone. */
  stepBefore: HistoryEntry | undefined;
  /** The steps that could be redone before the finger was pressed. */
  redo: HistoryEntry[];
  last: PointerEvent;
  /** Whether the finger has moved further than a resting hand does. */
  moved: boolean;
}

type Timer = ReturnType<typeof setTimeout>;

/** The pressed fingers, in the order in which they were pressed. */
const fingers = new Map<number, Finger>();
/** Pointer ids of touches that came from the palm of the hand with the pen. They are ignored until they end. */
const palms = new Set<number>();
let updatePinch: (() => void) | null = null;
let pending: { press: PointerEvent; timer: Timer } | null = null;
let toolFinger: ToolFinger | null = null;
/**
 * The last finger whose touch was cancelled by the system while the finger used a tool, and the time of the
 * cancellation.
 */
let cancelledFinger: { finger: ToolFinger; time: number } | null = null;
let longPress: Timer | undefined;
/** A possible tap with several fingers: two fingers undo, three or more redo. */
let tap: { fingerCount: number; time: number; moved: boolean } | null = null;

const usesTool = () => Touch.st.finger === "tool" || (Touch.st.finger === "auto" && !Touch.penSeen);

function forgetPending(): void {
  clearTimeout(pending?.timer);
  pending = null;
}

function startTool(press: PointerEvent): void {
  forgetPending();
  toolFinger = {
    id: press.pointerId,
    time: util.inputTime(),
    stepBefore: History.undoStack.at(-1),
    redo: History.redoStack,
    last: press,
    moved: false,
  };
  Viewer._down(press);
}

/**
 * Whether to undo what a finger did with the tool: it hasn't moved, or it stopped so soon that it was part of a pinch
 * or belonged to a resting hand. `end` is the time when the finger stopped using the tool.
 */
const isUnintended = ({ moved, time }: ToolFinger, end: number) => !moved || end - time < UNINTENDED_MS;

/**
 * Undoes what the finger has done with the tool, and restores the steps that the user could redo before the touch.
 * `inOrder` waits until slow tools, such as the magic wand, have finished.
 */
const undoTouch = ({ stepBefore, redo }: ToolFinger) => inOrder(() => History.takeBack(stepBefore, redo));

/**
 * Ends the stroke or drag of the first finger because a second finger or the pen was pressed. Undoes the stroke or
 * drag if it has only just begun, or if the finger hasn't moved.
 */
function stopToolFinger(): void {
  const stopped = toolFinger;
  toolFinger = null;
  if (!stopped) return;
  if (!isUnintended(stopped, util.inputTime())) {
    Viewer._up(stopped.last);
    return;
  }
  Viewer._cancel();
  undoTouch(stopped);
}

/**
 * The system can cancel a touch at any time. Ends the finger's stroke or drag but keeps the result, so that no work
 * is lost. If the pen is pressed at once, the touch came from the user's palm, and `undoPalmStroke` removes the
 * result.
 */
function interruptTool(finger: ToolFinger): void {
  Viewer._interrupt();
  cancelledFinger = { finger, time: util.inputTime() };
}

/**
 * Undoes what the user's palm has drawn, if the system cancelled the palm's touch shortly before it reported the pen.
 */
function undoPalmStroke(): void {
  const hand = cancelledFinger;
  cancelledFinger = null;
  if (!hand || util.inputTime() - hand.time > PEN_FOLLOWS_MS) return;
  if (isUnintended(hand.finger, hand.time)) undoTouch(hand.finger);
}

/** Lets the first two fingers zoom, rotate and pan the view. */
function startPinch(): void {
  const [first, second] = [...fingers.values()] as [Finger, Finger];
  updatePinch = grabPicture(first, second);
}

function endPinch(): void {
  if (!updatePinch) return;
  updatePinch = null;
  if (Viewer.rot && Math.abs(Viewer.rot) <= MAX_UPRIGHT_DEGREES) {
    Viewer.rot = 0;
    Viewer.applyView();
  }
}

function forgetFingers(): void {
  clearTimeout(longPress);
  forgetPending();
  fingers.clear();
  endPinch();
  tap = null;
}

/**
 * Forgets all fingers when touch mode ends, and whether a long press has opened a menu (`_lpFired`). From then on, the
 * viewer itself handles a drag that is still running.
 */
export function dropFingers(): void {
  forgetFingers();
  palms.clear();
  toolFinger = null;
  Touch._lpFired = false;
  Touch.penDown = false;
}

function armLongPress({ clientX, clientY }: PointerEvent): void {
  clearTimeout(longPress);
  longPress = setTimeout(() => {
    if (fingers.size !== 1) return;
    forgetPending();
    if (toolFinger) return;
    tap = null;
    Touch._lpFired = true;
    openViewerMenu(clientX, clientY);
  }, LONG_PRESS_MS);
}

function down(event: PointerEvent): void {
  const now = util.inputTime();
  // `isPrimary` means that this is the only finger on the screen. If other fingers are still registered, their
  // release events were lost.
  if (event.isPrimary) {
    if (toolFinger) Viewer._interrupt();
    toolFinger = null;
    forgetFingers();
    palms.clear();
    Touch._lpFired = false;
  }
  if (isPenHand()) {
    palms.add(event.pointerId);
    return;
  }
  Touch.closeDrawer();
  const { clientX: x, clientY: y } = event;
  fingers.set(event.pointerId, { x, y, x0: x, y0: y });
  if (!tap || fingers.size === 1) tap = { fingerCount: 1, time: now, moved: false };
  else tap.fingerCount = Math.max(tap.fingerCount, fingers.size);
  if (fingers.size === 1) {
    armLongPress(event);
    if (!usesTool()) return;
    pending = {
      press: event,
      timer: setTimeout(() => fingers.size === 1 && startTool(event), TOOL_DELAY_MS),
    };
    return;
  }
  clearTimeout(longPress);
  forgetPending();
  stopToolFinger();
  startPinch();
}

function move(event: PointerEvent): void {
  const finger = fingers.get(event.pointerId);
  if (!finger) return;
  const from = Viewer.clientToStage(finger.x, finger.y);
  finger.x = event.clientX;
  finger.y = event.clientY;
  const distance = Math.hypot(finger.x - finger.x0, finger.y - finger.y0);
  if (distance > MAX_TAP_MOVE_PX) {
    clearTimeout(longPress);
    if (tap) tap.moved = true;
  }
  if (fingers.size > 1) {
    updatePinch?.();
    return;
  }
  if (pending && distance > TOOL_MOVE_PX) startTool(pending.press);
  if (toolFinger) {
    toolFinger.last = event;
    toolFinger.moved ||= distance > MAX_TAP_MOVE_PX;
    Viewer._move(event);
  } else if (!pending && !usesTool()) {
    const to = Viewer.clientToStage(finger.x, finger.y);
    Viewer.panBy(to.x - from.x, to.y - from.y);
  }
}

function finishTap(): void {
  const done = tap;
  tap = null;
  Touch._lpFired = false;
  if (!done || done.moved || done.fingerCount < 2 || util.inputTime() - done.time >= MAX_TAP_MS) return;
  const kind = done.fingerCount === 2 ? "undo" : "redo";
  App.runCommand(`edit.${kind}`);
  App.emit("ipad:gesture", { kind });
}

function up(event: PointerEvent, cancelled: boolean): void {
  if (!fingers.delete(event.pointerId)) return;
  clearTimeout(longPress);
  // A quick tap works like a click with the current tool. `_lpFired` is true if the touch was a long press, which has
  // opened a menu instead.
  if (pending && !cancelled && !Touch._lpFired) startTool(pending.press);
  forgetPending();
  if (toolFinger?.id === event.pointerId) {
    const finger = toolFinger;
    toolFinger = null;
    if (cancelled) interruptTool(finger);
    else Viewer._up(event);
  }
  if (fingers.size < 2) endPinch();
  else startPinch();
  if (!fingers.size) {
    if (cancelled) tap = null;
    finishTap();
  }
}

/**
 * Handles events of the pen, which always draws. When the pen is pressed, ends all gestures of fingers, and undoes
 * what the palm of the hand with the pen has done by accident.
 */
function notePen(kind: InputKind): void {
  if (kind === "down") {
    Touch.penSeen = Touch.penDown = true;
    for (const id of fingers.keys()) palms.add(id);
    stopToolFinger();
    undoPalmStroke();
    forgetFingers();
    undoPalmTouches();
    Touch.closeDrawer();
  } else if (kind !== "move") {
    Touch.penDown = false;
    Touch.lastPenUp = util.inputTime();
  }
}

/**
 * Handles pointer events on the picture before any tool. Returns true if an event came from a finger and needs no
 * further handling.
 */
export function fingerHook(kind: InputKind, event: PointerEvent): boolean {
  if (event.pointerType === "pen") notePen(kind);
  else if (event.pointerType !== "touch" && kind === "down") Touch.closeDrawer();
  if (event.pointerType !== "touch") return false;
  event.preventDefault();
  if (kind === "down") down(event);
  else if (palms.has(event.pointerId)) {
    if (kind !== "move") palms.delete(event.pointerId);
  } else if (kind === "move") move(event);
  else up(event, kind === "cancel");
  return true;
}

// Suppresses the browser's own context menu, which some browsers open when a finger rests on the picture.
firstInput.add({
  id: "touch-menu",
  order: -95,
  events: ["contextmenu"],
  see(event) {
    const { pointerType, isTrusted, target } = event as PointerEvent;
    if (!Touch.on || !isTrusted || pointerType !== "touch" || target !== Viewer.overlay) return;
    event.preventDefault();
    event.stopPropagation();
  },
});
