/*
 * Resizes the two parts beside a splitter while it is dragged. Sizes and limits are measured once
 * at the press, and each movement is converted into weights for the two tree nodes and applied to
 * the existing elements. The layout is saved only when the drag ends.
 */
import { util } from "../../core/util";
import { followPointer } from "../../ui/drag";
import { saveLayout } from "./layout";
import { applyWeights, nodeOf, notifyResize } from "./render";
import { minSize } from "./tree";

/**
 * Handles a drag of the border between two neighbouring parts of the dock area. Other parts of the same split keep
 * their size.
 */
export function dragSplitter(press: PointerEvent, splitter: HTMLElement): void {
  const first = splitter.previousElementSibling as HTMLElement;
  const second = splitter.nextElementSibling as HTMLElement;
  const split = nodeOf.get(splitter.parentElement!);
  const firstNode = nodeOf.get(first);
  const secondNode = nodeOf.get(second);
  if (split?.t !== "s" || !firstNode || !secondNode) return;

  const side = split.dir === "row" ? "w" : "h";
  const pixels = ({ width, height }: DOMRect) => (side === "w" ? width : height);
  const positionOf = (event: PointerEvent) => (side === "w" ? event.clientX : event.clientY);
  const start = pixels(first.getBoundingClientRect());
  const total = start + pixels(second.getBoundingClientRect());
  const weight = firstNode.w + secondNode.w;
  const minPixels = minSize(firstNode)[side];
  // If both minimum sizes don't fit, the first part wins: with 300 pixels and minimums of 200 and
  // 150, the limit is 200 instead of 150.
  const maxPixels = Math.max(minPixels, total - minSize(secondNode)[side]);
  // Children alternate between parts and splitters, so part `i` is at index `2 * i`.
  const kids = split.kids.map((_, i) => splitter.parentElement!.children[2 * i] as HTMLElement);

  const before = [firstNode.w, secondNode.w] as const;
  const setWeights = (one: number, other: number) => {
    firstNode.w = one;
    secondNode.w = other;
    applyWeights(split, kids);
  };
  splitter.classList.add("drag");
  followPointer(splitter, press, {
    move(event) {
      const size = util.clamp(start + positionOf(event) - positionOf(press), minPixels, maxPixels);
      // The sum of both weights stays the same, which leaves other parts unchanged. Weights 1 and
      // 3 over 800 pixels become 1.5 and 2.5 at 300 pixels.
      setWeights((weight * size) / total, (weight * (total - size)) / total);
    },
    end(how) {
      if (how === "cancel") setWeights(...before);
      splitter.classList.remove("drag");
      notifyResize();
      saveLayout();
    },
  });
}
