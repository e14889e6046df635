import { firstInput } from "../ui/first-input";

/**
 * If the user drops something very quickly, the browser cancels the drop, and this file completes it. This is the
 * maximum duration of such a drag in milliseconds, from its first reported movement to its end.
 */
const MAX_QUICK_DRAG_MS = 500;
/**
 * A quick drag only counts as dropped if the pointer is still within this number of pixels when it moves next.
 * Otherwise the user has released it over another window.
 */
const MAX_DISTANCE_PX = 100;

/** Copies the data of a drag when it starts, because browsers delete the data when the drag ends. */
function copyData(dragged: DataTransfer): DataTransfer {
  const copy = new DataTransfer();
  for (const type of dragged.types) copy.setData(type, dragged.getData(type));
  return copy;
}

/**
 * Whether the user has dropped the dragged object in this page, and not cancelled the drag. `next` is the first input
 * after the drag. After a drop, the pointer moves near the same place with no button pressed. After a cancel with
 * Escape, the button is still pressed. After a release over another window, the pointer comes back elsewhere.
 */
function wasReleased(next: Event, { clientX, clientY }: DragEvent): boolean {
  if (next.type !== "pointermove") return false;
  const { buttons, clientX: x, clientY: y } = next as PointerEvent;
  return !buttons && Math.hypot(x - clientX, y - clientY) < MAX_DISTANCE_PX;
}

function dropAt(dataTransfer: DataTransfer, { clientX, clientY }: DragEvent): void {
  const event = new DragEvent("drop", { bubbles: true, cancelable: true, dataTransfer, clientX, clientY });
  document.elementFromPoint(clientX, clientY)?.dispatchEvent(event);
}

/**
 * Completes drags inside the page that were too quick for the browser. If the user releases the pointer before the
 * browser knows that the page accepts the drop, the browser ends the drag as if it had been cancelled. Only the next
 * input tells whether the user has really cancelled it.
 */
export function followQuickDrops(): void {
  let drag: { data: DataTransfer; moved?: number } | undefined;
  let finishDrag: ((next: Event) => void) | undefined;
  window.addEventListener("dragstart", ({ dataTransfer: dragged }) => {
    drag = dragged ? { data: copyData(dragged) } : undefined;
  });
  const noteFirstMovement = ({ timeStamp }: DragEvent) => {
    if (drag) drag.moved ??= timeStamp;
  };
  window.addEventListener("dragenter", noteFirstMovement, { capture: true });
  const noteEnd = (event: DragEvent) => {
    const endedDrag = drag;
    drag = undefined;
    if (!endedDrag || event.dataTransfer?.dropEffect !== "none") return;
    if (event.timeStamp - (endedDrag.moved ?? event.timeStamp) > MAX_QUICK_DRAG_MS) return;
    // Hide the end of the drag from other listeners until the next input. They forget the dragged object when the drag
    // ends, but still need it if the next input shows that the user has dropped the object.
    event.stopImmediatePropagation();
    const source = event.target;
    finishDrag = (next) => {
      if (wasReleased(next, event)) dropAt(endedDrag.data, event);
      source?.dispatchEvent(new DragEvent("dragend", { bubbles: true }));
    };
  };
  window.addEventListener("dragend", noteEnd, { capture: true });
  firstInput.add({
    id: "quick-drop",
    events: ["pointermove", "pointerdown", "pointerup", "keydown", "keyup", "blur"],
    see(next) {
      const finishLast = finishDrag;
      finishDrag = undefined;
      finishLast?.(next);
    },
  });
}
