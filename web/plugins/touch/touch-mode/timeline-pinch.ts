/** Two fingers on a timeline zoom its time and scroll it, whatever the first one had begun. */
import { App } from "../../../core/app";
import type { Point } from "../../../core/geometry";
import { timelineAt } from "../../../panels/timeline/focus";
import type { Timeline } from "../../../panels/timeline/timeline";
import { firstInput } from "../../../ui/first-input";
import { Touch } from "../touch-mode-api";
import { NEAREST } from "./pinch";

/** A change of the distance by more than this share means zooming. */
const ZOOMS = 0.04;

interface Finger extends Point {
  id: number;
  press: PointerEvent;
  moved: boolean;
}

interface Pinch {
  tl: Timeline;
  distance: number;
  middle: Point;
}

const fingers = new Map<number, Finger>();
let pinch: Pinch | null = null;
/** The animation frame that follows the fingers next. */
let frame = 0;
/** The release that ends what the first finger had begun passes unseen. */
let releasing = false;

function measure(): { distance: number; middle: Point } {
  const [a, b] = [...fingers.values()] as [Finger, Finger];
  return {
    distance: Math.max(NEAREST, Math.abs(b.x - a.x)),
    middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 },
  };
}

/**
 * Ends the first finger's drag where it is; a finger that has not moved yet has pressed nothing. The zoom finds the
 * timeline at rest.
 */
function release({ id, press, x, y, moved }: Finger): void {
  const { target } = press;
  const held = target instanceof Element && target.isConnected ? target : document.body;
  const at = { clientX: x, clientY: y, button: 0, pointerId: id, pointerType: "touch", isPrimary: true };
  releasing = true;
  held.dispatchEvent(new PointerEvent(moved ? "pointerup" : "pointercancel", { ...at, bubbles: true }));
  releasing = false;
}

function down(event: PointerEvent): void {
  if (event.isPrimary) dropPinch();
  const target = event.target as Element;
  if (!target.closest?.(".tl-scroll")) return;
  const { pointerId: id, clientX: x, clientY: y } = event;
  const first = fingers.values().next().value;
  fingers.set(id, { id, x, y, press: event, moved: false });
  if (!first) return;
  event.preventDefault();
  event.stopPropagation();
  const tl = timelineAt(first.press.target as Element) ?? timelineAt(target);
  if (pinch || !tl) return;
  release(first);
  pinch = { tl, ...measure() };
  App.emit("ipad:tlpinch", {});
}

/** Each finger reports by itself: only together their motions tell scrolling from zooming. */
function soon(): void {
  frame ||= requestAnimationFrame(follow);
}

function follow(): void {
  cancelAnimationFrame(frame);
  frame = 0;
  if (!pinch || fingers.size < 2) return;
  const { tl, distance, middle } = pinch;
  const now = measure();
  const factor = now.distance / distance;
  const zooms = Math.abs(factor - 1) > ZOOMS;
  tl.scroll.scrollBy(middle.x - now.middle.x, middle.y - now.middle.y);
  pinch = { tl, middle: now.middle, distance: zooms ? now.distance : distance };
  if (!zooms) return;
  tl.api.setPps(tl.api.getPps() * factor, now.middle.x);
  App.emit("ipad:gesture", { kind: "tlzoom" });
}

function see(given: Event): void {
  const event = given as PointerEvent;
  if (releasing || !Touch.on || event.pointerType !== "touch") return;
  if (event.type === "pointerdown") {
    down(event);
    return;
  }
  const finger = fingers.get(event.pointerId);
  if (!finger) return;
  if (pinch) event.stopPropagation();
  if (event.type === "pointermove") {
    Object.assign(finger, { x: event.clientX, y: event.clientY, moved: true });
    if (pinch) soon();
    return;
  }
  if (frame) follow();
  fingers.delete(event.pointerId);
  if (!fingers.size) pinch = null;
  else if (pinch && fingers.size > 1) Object.assign(pinch, measure());
}

export function dropPinch(): void {
  fingers.clear();
  pinch = null;
}

export const timelinePinch = { tlPinching: () => pinch !== null };

firstInput.add({
  id: "touch-timeline",
  order: -90,
  events: ["pointerdown", "pointermove", "pointerup", "pointercancel"],
  see,
});
