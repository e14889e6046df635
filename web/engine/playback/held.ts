/**
 * Playback starts when the clips at the playhead and right behind it are loaded, and when their players have reached
 * the right place of their files. This is the maximum waiting time in milliseconds.
 */
const HOLD_TIMEOUT_MS = 500;
/**
 * Maximum waiting time in milliseconds if sound must be played before its picture. Films then need a second player for
 * their sound, which must be opened first.
 */
const LONG_HOLD_TIMEOUT_MS = 1500;

let heldSince = Number.NEGATIVE_INFINITY;

/** Whether playback has begun but is still held: clock, sound and pictures stand still. */
export const isHeld = (): boolean => heldSince > 0;

export function holdPlayback(): void {
  heldSince = performance.now();
}

export function endHold(): void {
  heldSince = Number.NEGATIVE_INFINITY;
}

export const isHoldTimedOut = (needsSoundPlayers: boolean): boolean =>
  performance.now() - heldSince > (needsSoundPlayers ? LONG_HOLD_TIMEOUT_MS : HOLD_TIMEOUT_MS);
