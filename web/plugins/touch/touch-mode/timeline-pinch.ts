/**
 * Lets two fingers zoom and scroll a timeline, even if the first finger has already begun a drag. One finger scrolls
 * where there is nothing to drag.
 */
import { App } from "../../../core/app";
import type { Point } from "../../../core/geometry";
import { timelineAt } from "../../../panels/timeline/focus";
import { selectKeys } from "../../../panels/timeline/keys/select";
import type { Timeline } from "../../../panels/timeline/timeline";
import { cancelDrag } from "../../../ui/drag";
import { firstInput } from "../../../ui/first-input";
import { Touch } from "../touch-mode-api";
import { MIN_FINGER_DISTANCE_PX } from "./pinch";

/** Minimum relative change of the distance between two fingers that zooms the timeline. */
const MIN_ZOOM_SHARE = 0.04;
/** Maximum movement in pixels of a finger that only taps. */
const MAX_TAP_MOVE_PX = 8;

interface Finger extends Point {
  id: number;
  press: PointerEvent;
  moved: boolean;
  swipe?: Swipe;
}

/** State of a finger that scrolls the timeline as soon as it moves. */
interface Swipe {
  scroll: HTMLElement;
  /** The selected keyframes and layers before the press. They are selected again if the finger scrolls. */
  keys: string[];
  layers: string[];
  isScrolling: boolean;
}

interface Pinch {
  tl: Timeline;
  distance: number;
  middle: Point;
}

const fingers = new Map<number, Finger>();
let pinch: Pinch | null = null;
/** Id of the animation frame in which the next movement is handled. */
let frame = 0;
/**
 * True while this module sends an artificial event that ends the first finger's drag. The module must ignore this
 * event.
 */
let releasing = false;

function measure(): { distance: number; middle: Point } {
  const [a, b] = [...fingers.values()] as [Finger, Finger];
  return {
    distance: Math.max(MIN_FINGER_DISTANCE_PX, Math.abs(b.x - a.x)),
    middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 },
  };
}

/** Releases the first finger before a zoom starts: ends its drag, or cancels its press if it hasn't moved. */
function release({ id, press, x, y, moved }: Finger): void {
  const { target } = press;
  const held = target instanceof Element && target.isConnected ? target : document.body;
  const at = { clientX: x, clientY: y, button: 0, pointerId: id, pointerType: "touch", isPrimary: true };
  releasing = true;
  if (!moved) cancelDrag(id);
  held.dispatchEvent(new PointerEvent(moved ? "pointerup" : "pointercancel", { ...at, bubbles: true }));
  releasing = false;
}

/**
 * Returns the state for scrolling the timeline with a finger, or undefined if the finger may start a drag instead. A
 * finger scrolls on the left part of a row, which shows its name. It also scrolls between clips, except while the
 * user adds to the selection.
 */
function swipeFrom(target: Element): Swipe | undefined {
  const addsToSelection = Touch.multi || Touch.modActive("shift");
  const isBetweenClips = target.matches(".tl-rows, .tl-row.layer > .tl-track") && !addsToSelection;
  const isRowName = target.closest(".tl-head") && !target.closest("button, input, select");
  const tl = isBetweenClips || isRowName ? timelineAt(target) : undefined;
  // A press on an inactive timeline opens its composition and doesn't scroll.
  if (!tl?.active) return undefined;
  const { selectedKeys, selection } = App.state;
  return { scroll: tl.scroll, keys: [...selectedKeys], layers: [...selection], isScrolling: false };
}

function scrollOn(finger: Finger, swipe: Swipe, from: Point): void {
  const { press, x, y } = finger;
  if (!swipe.isScrolling) {
    if (Math.hypot(x - press.clientX, y - press.clientY) <= MAX_TAP_MOVE_PX) return;
    swipe.isScrolling = true;
    release({ ...finger, moved: false });
    selectKeys(swipe.keys, swipe.layers);
  }
  swipe.scroll.scrollBy(from.x - x, from.y - y);
}

function down(event: PointerEvent): void {
  if (event.isPrimary) dropPinch();
  const target = event.target as Element;
  if (!target.closest?.(".tl-scroll")) return;
  const { pointerId: id, clientX: x, clientY: y } = event;
  const first = fingers.values().next().value;
  fingers.set(id, { id, x, y, press: event, moved: false, swipe: first ? undefined : swipeFrom(target) });
  if (!first) return;
  event.preventDefault();
  event.stopPropagation();
  const tl = timelineAt(first.press.target as Element) ?? timelineAt(target);
  if (pinch || !tl) return;
  if (!first.swipe?.isScrolling) release(first);
  pinch = { tl, ...measure() };
  App.emit("ipad:tlpinch", {});
}

/**
 * Handles the movements of both fingers once per frame. Each finger reports separately, but only both together
 * distinguish scrolling from zooming.
 */
function scheduleMovement(): void {
  frame ||= requestAnimationFrame(applyMovement);
}

function applyMovement(): void {
  cancelAnimationFrame(frame);
  frame = 0;
  if (!pinch || fingers.size < 2) return;
  const { tl, distance, middle } = pinch;
  const now = measure();
  const factor = now.distance / distance;
  const zooms = Math.abs(factor - 1) > MIN_ZOOM_SHARE;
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
  const { swipe } = finger;
  const moves = event.type === "pointermove";
  if (pinch || swipe?.isScrolling || (swipe && moves)) event.stopPropagation();
  if (moves) {
    const { x, y } = finger;
    Object.assign(finger, { x: event.clientX, y: event.clientY, moved: true });
    if (pinch) scheduleMovement();
    else if (swipe) scrollOn(finger, swipe, { x, y });
    return;
  }
  if (frame) applyMovement();
  fingers.delete(event.pointerId);
  if (!fingers.size) pinch = null;
  else if (pinch && fingers.size > 1) Object.assign(pinch, measure());
}

export function dropPinch(): void {
  fingers.clear();
  pinch = null;
}

// When a menu opens under a resting finger, the finger no longer scrolls the timeline.
App.on("drag:interrupt", () => {
  for (const finger of fingers.values()) delete finger.swipe;
});

export const timelinePinch = { tlPinching: () => pinch !== null };

firstInput.add({
  id: "touch-timeline",
  order: -90,
  events: ["pointerdown", "pointermove", "pointerup", "pointercancel"],
  see,
});
