import { firstInput } from "../ui/first-input";

interface Drag {
  data: DataTransfer;
  /** The place of the last movement that the browser has reported. */
  x: number;
  y: number;
}

/** Browsers forget the data of a drag when it ends, so they are copied at its start. */
function copyOf(dragged: DataTransfer): DataTransfer {
  const copy = new DataTransfer();
  for (const type of dragged.types) copy.setData(type, dragged.getData(type));
  return copy;
}

function drop({ data, x, y }: Drag): void {
  const at = { bubbles: true, cancelable: true, dataTransfer: data, clientX: x, clientY: y };
  document.elementFromPoint(x, y)?.dispatchEvent(new DragEvent("drop", at));
}

/**
 * Completes drags inside the page that were too quick for the browser. If the pointer is released before the page's answer
 * to the last movement has arrived, the browser ends the drag as if the user had cancelled it.
 *
 * What distinguishes the two is the next input: the pointer moves on with its button released. After a cancel with Escape
 * the button is still held, and its release is reported. If the pointer was released outside the page or over another
 * window, the page has seen no movement at that place.
 */
export function followQuickDrops(): void {
  let drag: Drag | undefined;
  let finish: ((next: Event) => void) | undefined;
  window.addEventListener("dragstart", ({ dataTransfer: dragged }) => {
    drag = dragged ? { data: copyOf(dragged), x: Number.NaN, y: Number.NaN } : undefined;
  });
  const move = ({ clientX: x, clientY: y }: DragEvent) => {
    if (drag) Object.assign(drag, { x, y });
  };
  window.addEventListener("dragenter", move, { capture: true });
  window.addEventListener("dragover", move, { capture: true });
  const end = (event: DragEvent) => {
    const ended = drag;
    drag = undefined;
    if (!ended || event.dataTransfer?.dropEffect !== "none") return;
    if (event.clientX !== ended.x || event.clientY !== ended.y) return;
    // Until the next input the drag counts as not ended, since the receivers of a drop may ask what is being dragged.
    event.stopImmediatePropagation();
    const source = event.target;
    finish = (next) => {
      if (next.type === "pointermove" && !(next as PointerEvent).buttons) drop(ended);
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
