import { firstInput } from "../ui/first-input";

/**
 * Milliseconds. If a drag ends sooner after the first movement that the browser has reported, the browser may have missed
 * the page's answer.
 */
const MAX_QUICK_MS = 500;
/** Pixels that the pointer moves at most between its release and its next reported movement. */
const MAX_ON_PX = 100;

/** Browsers forget the data of a drag when it ends, so they are copied at its start. */
function copyOf(dragged: DataTransfer): DataTransfer {
  const copy = new DataTransfer();
  for (const type of dragged.types) copy.setData(type, dragged.getData(type));
  return copy;
}

/**
 * Whether the pointer moves on near the place of the release with no button pressed. After a cancel with Escape the button
 * is still held; after a release over another window the pointer comes back from elsewhere.
 */
function movesOn(next: Event, { clientX, clientY }: DragEvent): boolean {
  if (next.type !== "pointermove") return false;
  const { buttons, clientX: x, clientY: y } = next as PointerEvent;
  return !buttons && Math.hypot(x - clientX, y - clientY) < MAX_ON_PX;
}

function drop(dataTransfer: DataTransfer, { clientX, clientY }: DragEvent): void {
  const event = new DragEvent("drop", { bubbles: true, cancelable: true, dataTransfer, clientX, clientY });
  document.elementFromPoint(clientX, clientY)?.dispatchEvent(event);
}

/**
 * Completes drags inside the page that were too quick for the browser. If the pointer is released before the page's answer
 * to a movement has arrived, the browser ends the drag as if the user had cancelled it. Only the next input tells which of
 * the two it was.
 */
export function followQuickDrops(): void {
  let drag: { data: DataTransfer; moved?: number } | undefined;
  let finish: ((next: Event) => void) | undefined;
  window.addEventListener("dragstart", ({ dataTransfer: dragged }) => {
    drag = dragged ? { data: copyOf(dragged) } : undefined;
  });
  const move = ({ timeStamp }: DragEvent) => {
    if (drag) drag.moved ??= timeStamp;
  };
  window.addEventListener("dragenter", move, { capture: true });
  const end = (event: DragEvent) => {
    const ended = drag;
    drag = undefined;
    if (!ended || event.dataTransfer?.dropEffect !== "none") return;
    if (event.timeStamp - (ended.moved ?? event.timeStamp) > MAX_QUICK_MS) return;
    // Until the next input the drag counts as not ended, since the receivers of a drop may ask what is being dragged.
    event.stopImmediatePropagation();
    const source = event.target;
    finish = (next) => {
      if (movesOn(next, event)) drop(ended.data, event);
      source?.dispatchEvent(new DragEvent("dragend", { bubbles: true }));
    };
  };
  window.addEventListener("dragend", end, { capture: true });
  firstInput.add({
    id: "quick-drop",
    events: ["pointermove", "pointerdown", "pointerup", "keydown", "keyup", "blur"],
    see(next) {
      const last = finish;
      finish = undefined;
      last?.(next);
    },
  });
}
