import { util } from "../../core/util";
import { saveLayout } from "./layout";
import { applyWeights, nodeOf, notifyResize } from "./render";
import { minSize } from "./tree";

/** Drags the border between two neighbours; the others of the split keep their size. */
export function dragSplitter(press: PointerEvent, splitter: HTMLElement): void {
  const before = splitter.previousElementSibling as HTMLElement;
  const after = splitter.nextElementSibling as HTMLElement;
  const split = nodeOf.get(splitter.parentElement!);
  const a = nodeOf.get(before);
  const b = nodeOf.get(after);
  if (split?.t !== "s" || !a || !b) return;

  const side = split.dir === "row" ? "w" : "h";
  const pixels = ({ width, height }: DOMRect) => (side === "w" ? width : height);
  const along = (event: PointerEvent) => (side === "w" ? event.clientX : event.clientY);
  const start = pixels(before.getBoundingClientRect());
  const total = start + pixels(after.getBoundingClientRect());
  const weight = a.w + b.w;
  const least = minSize(a)[side];
  const most = Math.max(least, total - minSize(b)[side]);
  const kids = split.kids.map((_, i) => splitter.parentElement!.children[2 * i] as HTMLElement);

  const move = (event: PointerEvent) => {
    const size = util.clamp(start + along(event) - along(press), least, most);
    a.w = (weight * size) / total;
    b.w = (weight * (total - size)) / total;
    applyWeights(split, kids);
  };
  const end = () => {
    stop.abort();
    splitter.classList.remove("drag");
    notifyResize();
    saveLayout();
  };
  const stop = new AbortController();
  splitter.setPointerCapture(press.pointerId);
  splitter.classList.add("drag");
  splitter.addEventListener("pointermove", move, { signal: stop.signal });
  splitter.addEventListener("lostpointercapture", end, { signal: stop.signal });
}
