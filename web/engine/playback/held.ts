/**
 * Playback that begins right before a cut is held until the next clip has its first picture, but no longer than this
 * many milliseconds.
 */
const HOLD_TIMEOUT_MS = 500;

let heldSince = Number.NEGATIVE_INFINITY;

/** Whether playback has begun but is still held: clock, sound and pictures stand still. */
export const isHeld = (): boolean => heldSince > 0;

export function holdPlayback(): void {
  heldSince = performance.now();
}

export function endHold(): void {
  heldSince = Number.NEGATIVE_INFINITY;
}

export const isHoldTimedOut = (): boolean => performance.now() - heldSince > HOLD_TIMEOUT_MS;
