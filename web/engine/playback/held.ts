/** Playback that was begun right before a cut starts when the next clip has its first picture, or after this many milliseconds. */
const PATIENCE = 500;

let since = Number.NEGATIVE_INFINITY;

/** Sound and pictures stand still though playback has begun. */
export const isHeld = (): boolean => since > 0;

export function hold(): void {
  since = performance.now();
}

export function letRun(): void {
  since = Number.NEGATIVE_INFINITY;
}

export const isImpatient = (): boolean => performance.now() - since > PATIENCE;
