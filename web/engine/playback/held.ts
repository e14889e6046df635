/**
 * If playback starts right before a clip begins, it waits until this clip has loaded its first picture. It also waits for
 * sounds that can't be heard at their right place yet. This is the maximum waiting time in milliseconds.
 */
const HOLD_TIMEOUT_MS = 500;
/**
 * Maximum waiting time in milliseconds if films need a separate player for their sound, which is only opened when
 * playback starts.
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

export const isHoldTimedOut = (opensPlayers: boolean): boolean =>
  performance.now() - heldSince > (opensPlayers ? LONG_HOLD_TIMEOUT_MS : HOLD_TIMEOUT_MS);
