import { memoryHolders } from "../../core/memory";
import { History } from "./api";

/** Number of undo steps that are kept even if memory is short. */
const MIN_KEPT_STEPS = 20;

/**
 * Cached sizes, in bytes, of the compositions and layers that undo steps contain. These objects never change, so a
 * cached size stays valid.
 */
const sizes = new WeakMap<object, number>();

function sizeOf(part: object): number {
  let size = sizes.get(part);
  // Browsers use about two bytes per character.
  if (size === undefined) sizes.set(part, (size = JSON.stringify(part).length * 2));
  return size;
}

function totalBytes(): number {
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
  bytes: totalBytes,
  free: (isUrgent) => void (isUrgent && History.trim(MIN_KEPT_STEPS)),
});
