/** What fingers do on the picture. Pens and mice go on to the tools. */
import { App } from "../../../core/app";
import { History, type HistoryEntry } from "../../../model/history/api";
import { type InputKind, Viewer } from "../../../panels/viewer/api";
import { firstInput } from "../../../ui/first-input";
import { Touch } from "../touch-mode-api";
import { forgetHand, isPenHand } from "./palm";
import { grabPicture, ROT_NOISE } from "./pinch";
import { openViewerMenu } from "./viewer-menu";

/** The tool waits so long, or until the finger has moved so far, for a second finger. */
const TOOL_WAIT = 90;
const TOOL_MOVE = 6;
/** A tool that a second finger stops this soon was never meant. */
const MISTAKEN = 300;
const LONG_PRESS = 550;
const STILL = 9;
const TAP = 380;

interface Finger {
  x: number;
  y: number;
  x0: number;
  y0: number;
}

/** A finger that works with the tool. */
interface ToolFinger {
  id: number;
  time: number;
  /** The newest undo step before it. */
  since: HistoryEntry | undefined;
  last: PointerEvent;
}

type Timer = ReturnType<typeof setTimeout>;

/** In the order in which they came down. */
const fingers = new Map<number, Finger>();
const palms = new Set<number>();
let follow: (() => void) | null = null;
let pending: { press: PointerEvent; timer: Timer } | null = null;
let working: ToolFinger | null = null;
let longPress: Timer | undefined;
/** A tap of several fingers, as long as it may become one. */
let tap: { most: number; time: number; moved: boolean } | null = null;

const usesTool = () => Touch.st.finger === "tool" || (Touch.st.finger === "auto" && !Touch.penSeen);

function forgetPending(): void {
  clearTimeout(pending?.timer);
  pending = null;
}

function startTool(press: PointerEvent): void {
  forgetPending();
  const since = History.undoStack.at(-1);
  working = { id: press.pointerId, time: performance.now(), since, last: press };
  Viewer._down(press);
}

/** A second finger or the pen has come down: what the first one has just begun goes without a trace. */
function breakOff(): void {
  const stopped = working;
  working = null;
  if (!stopped) return;
  if (performance.now() - stopped.time >= MISTAKEN) {
    Viewer._up(stopped.last);
    return;
  }
  Viewer._cancel();
  History.takeBack(stopped.since);
}

/** The two that came first hold the view. */
function grab(): void {
  const [first, second] = [...fingers.values()] as [Finger, Finger];
  follow = grabPicture(first, second);
}

function letGo(): void {
  if (!follow) return;
  follow = null;
  if (Viewer.rot && Math.abs(Viewer.rot) <= ROT_NOISE) {
    Viewer.rot = 0;
    Viewer.applyView();
  }
}

function forgetFingers(): void {
  clearTimeout(longPress);
  forgetPending();
  fingers.clear();
  letGo();
  tap = null;
}

/** Leaves nothing behind; a tool at work goes on with the viewer's own input. */
export function dropFingers(): void {
  forgetFingers();
  palms.clear();
  working = null;
  Touch._lpFired = false;
  Touch.penDown = false;
}

function armLongPress({ clientX, clientY }: PointerEvent): void {
  clearTimeout(longPress);
  longPress = setTimeout(() => {
    if (fingers.size !== 1) return;
    forgetPending();
    if (working) return;
    tap = null;
    Touch._lpFired = true;
    openViewerMenu(clientX, clientY);
  }, LONG_PRESS);
}

function down(event: PointerEvent): void {
  const now = performance.now();
  // The first finger on the screen: whoever was there before has left unheard.
  if (event.isPrimary) {
    breakOff();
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
  if (!tap || fingers.size === 1) tap = { most: 1, time: now, moved: false };
  else tap.most = Math.max(tap.most, fingers.size);
  if (fingers.size === 1) {
    armLongPress(event);
    if (!usesTool()) return;
    pending = { press: event, timer: setTimeout(() => fingers.size === 1 && startTool(event), TOOL_WAIT) };
    return;
  }
  clearTimeout(longPress);
  forgetPending();
  breakOff();
  grab();
}

function move(event: PointerEvent): void {
  const finger = fingers.get(event.pointerId);
  if (!finger) return;
  const from = Viewer.clientToStage(finger.x, finger.y);
  finger.x = event.clientX;
  finger.y = event.clientY;
  const way = Math.hypot(finger.x - finger.x0, finger.y - finger.y0);
  if (way > STILL) {
    clearTimeout(longPress);
    if (tap) tap.moved = true;
  }
  if (fingers.size > 1) {
    follow?.();
    return;
  }
  if (pending && way > TOOL_MOVE) startTool(pending.press);
  if (working) {
    working.last = event;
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
  if (!done || done.moved || done.most < 2 || performance.now() - done.time >= TAP) return;
  const kind = done.most === 2 ? "undo" : "redo";
  App.runCommand(`edit.${kind}`);
  App.emit("ipad:gesture", { kind });
}

function up(event: PointerEvent, cancelled: boolean): void {
  if (!fingers.delete(event.pointerId)) return;
  clearTimeout(longPress);
  // A quick tap is a click of the tool.
  if (pending && !cancelled && !Touch._lpFired) startTool(pending.press);
  forgetPending();
  if (working?.id === event.pointerId) {
    working = null;
    if (cancelled) Viewer._cancel();
    else Viewer._up(event);
  }
  if (fingers.size < 2) letGo();
  else grab();
  if (!fingers.size) {
    if (cancelled) tap = null;
    finishTap();
  }
}

/** The pen draws, whatever the fingers were doing. */
function notePen(kind: InputKind): void {
  if (kind === "down") {
    Touch.penSeen = Touch.penDown = true;
    for (const id of fingers.keys()) palms.add(id);
    breakOff();
    forgetFingers();
    forgetHand();
    Touch.closeDrawer();
  } else if (kind !== "move") {
    Touch.penDown = false;
    Touch.lastPenUp = performance.now();
  }
}

/** Sees all input of the picture first; true when it was that of fingers. */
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

// Some browsers open a menu of their own for a finger that rests.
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
