import { util } from "../../core/util";
import { followPointer } from "../../ui/drag";
import { saveLayout } from "./layout";
import { applyWeights, nodeOf, notifyResize } from "./render";
import { minSize } from "./tree";

/** Drags the border between two neighbours. Other parts of the same split keep their size. */
export function dragSplitter(press: PointerEvent, splitter: HTMLElement): void {
  const first = splitter.previousElementSibling as HTMLElement;
  const second = splitter.nextElementSibling as HTMLElement;
  const split = nodeOf.get(splitter.parentElement!);
  const a = nodeOf.get(first);
  const b = nodeOf.get(second);
  if (split?.t !== "s" || !a || !b) return;

  const side = split.dir === "row" ? "w" : "h";
  const pixels = ({ width, height }: DOMRect) => (side === "w" ? width : height);
  const along = (event: PointerEvent) => (side === "w" ? event.clientX : event.clientY);
  const start = pixels(first.getBoundingClientRect());
  const total = start + pixels(second.getBoundingClientRect());
  const weight = a.w + b.w;
  const least = minSize(a)[side];
  const most = Math.max(least, total - minSize(b)[side]);
  const kids = split.kids.map((_, i) => splitter.parentElement!.children[2 * i] as HTMLElement);

  const before = [a.w, b.w] as const;
  const put = (one: number, other: number) => {
    a.w = one;
    b.w = other;
    applyWeights(split, kids);
  };
  splitter.classList.add("drag");
  followPointer(splitter, press, {
    move(event) {
      const size = util.clamp(start + along(event) - along(press), least, most);
      put((weight * size) / total, (weight * (total - size)) / total);
    },
    end(how) {
      if (how === "cancel") put(...before);
      splitter.classList.remove("drag");
      notifyResize();
      saveLayout();
    },
  });
}
