import { memoryHolders } from "../core/memory";

/** A picture, or a part of one, as it is drawn: it can be made anew from the whole. */
export interface Copy {
  readonly bytes: number;
  free(): void;
}

const MOST_BYTES = 1 << 27;
/** What was drawn so many milliseconds ago will be drawn again. */
const RECENT = 3000;

/** When each was last drawn, the oldest first. */
const drawn = new Map<Copy, number>();

export function nowDrawn(copy: Copy): void {
  drawn.delete(copy);
  drawn.set(copy, performance.now());
}

export const dropped = (copy: Copy): void => void drawn.delete(copy);

const bytesHeld = (): number => [...drawn.keys()].reduce((sum, { bytes }) => sum + bytes, 0);

/** Gives back what nobody has drawn for a while, once all copies take too much. */
export function makeRoom(): void {
  const now = performance.now();
  let bytes = bytesHeld();
  for (const [copy, at] of drawn) {
    if (bytes <= MOST_BYTES || now - at < RECENT) return;
    bytes -= copy.bytes;
    copy.free();
  }
}

memoryHolders.add({
  id: "drawn-parts",
  kind: "drawing",
  bytes: bytesHeld,
  free() {
    for (const copy of drawn.keys()) copy.free();
  },
});
