import { memoryHolders } from "../../core/memory";
import { History } from "./api";

/** Undo steps that always stay. */
const KEPT = 20;

/** How much of the undo steps' documents has been measured already: a part never changes. */
const sizes = new WeakMap<object, number>();

function sizeOf(part: object): number {
  let size = sizes.get(part);
  // Two bytes a letter, as far as browsers tell.
  if (size === undefined) sizes.set(part, (size = JSON.stringify(part).length * 2));
  return size;
}

function bytes(): number {
  const parts = new Set<object>();
  let sum = 0;
  for (const { before, after, _bytes = 0 } of [...History.undoStack, ...History.redoStack]) {
    sum += _bytes;
    for (const snapshot of [before, after])
      if (snapshot) for (const part of snapshot.parts()) parts.add(part);
  }
  for (const part of parts) sum += sizeOf(part);
  return sum;
}

memoryHolders.add({
  id: "history",
  kind: "history",
  bytes,
  free: (hard) => void (hard && History.trim(KEPT)),
});
