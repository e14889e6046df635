/** Ignores the palm that rests on a timeline while the user works with the pen. */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { timelineAt } from "../../../panels/timeline/focus";
import { selectKeys } from "../../../panels/timeline/keys/select";
import { Viewer } from "../../../panels/viewer/api";
import { UI } from "../../../ui/api";
import { cancelDrag } from "../../../ui/drag";
import { firstInput } from "../../../ui/first-input";
import { Touch } from "../touch-mode-api";

/** Milliseconds after the pen was lifted during which a new touch still counts as the palm. */
const PALM_AFTER_PEN_MS = 350;

/**
 * Whether a new touch counts as the palm of the hand that holds the pen. True while the pen is down, and shortly
 * afterwards.
 */
export const isPenHand = (): boolean =>
  Touch.penDown || util.inputTime() - Touch.lastPenUp < PALM_AFTER_PEN_MS;

interface Resting {
  press: PointerEvent;
  /** Ids of the keyframes that were selected before the touch. They are selected again if the touch was the palm. */
  keys: string[];
  /** Ids of the layers that were selected before the touch. */
  layers: string[];
}

/** Touches that may turn out to be the palm when the pen is pressed. */
const resting = new Map<number, Resting>();
/** Pointer ids of touches that have turned out to be the palm. They are ignored until they end. */
const palms = new Set<number>();

function cancel({ press: { target, pointerId, clientX, clientY } }: Resting): void {
  cancelDrag(pointerId);
  const pressed = target instanceof Element && target.isConnected ? target : document.body;
  const at = { pointerId, clientX, clientY, pointerType: "touch", bubbles: true };
  pressed.dispatchEvent(new PointerEvent("pointercancel", at));
}

/** Undoes everything that the resting palm has triggered. Called when the pen is pressed. */
export function undoPalmTouches(): void {
  const [first] = resting.values();
  if (!first) return;
  const hands = [...resting];
  resting.clear();
  // Close the menus that the palm has opened. Otherwise the pen would press them.
  UI.closeMenus();
  for (const [id, hand] of hands) {
    cancel(hand);
    palms.add(id);
  }
  const { selection, selectedKeys } = App.state;
  if (String(selection) !== String(first.layers) || String(selectedKeys) !== String(first.keys)) {
    selectKeys(first.keys, first.layers);
  }
}

const isOnTimeline = ({ target }: PointerEvent): boolean =>
  target !== Viewer.overlay && Boolean(timelineAt(target as Element));

/**
 * Stores that the pen is pressed on a timeline. Runs before menus and timelines receive the event. Presses on the
 * picture are handled by the viewer's input hook.
 */
function notePenPress(event: PointerEvent): void {
  if (event.type === "pointerdown") {
    const onTimeline = isOnTimeline(event);
    if (onTimeline) Touch.penDown = true;
    if (onTimeline || event.target === Viewer.overlay) undoPalmTouches();
  } else if (Touch.penDown && (event.type === "pointerup" || event.type === "pointercancel")) {
    Touch.penDown = false;
    Touch.lastPenUp = util.inputTime();
  }
}

function down(event: PointerEvent): void {
  if (event.isPrimary) {
    resting.clear();
    palms.clear();
  }
  if (!isOnTimeline(event)) return;
  if (isPenHand()) palms.add(event.pointerId);
  else {
    const { selection, selectedKeys } = App.state;
    resting.set(event.pointerId, { press: event, keys: [...selectedKeys], layers: [...selection] });
  }
}

firstInput.add({
  id: "touch-palm",
  order: -108,
  events: ["pointerdown", "pointermove", "pointerup", "pointercancel", "click", "contextmenu"],
  see(given) {
    const event = given as PointerEvent;
    if (!Touch.on) return;
    if (event.pointerType === "pen") notePenPress(event);
    if (event.pointerType !== "touch") return;
    if (event.type === "pointerdown") down(event);
    if (palms.has(event.pointerId)) {
      event.preventDefault();
      event.stopPropagation();
    } else if (event.type === "pointerup" || event.type === "pointercancel") resting.delete(event.pointerId);
  },
});
