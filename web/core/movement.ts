/** Number of steps of long work that were reported since the page was opened. */
let steps = 0;

/**
 * Reports one step of long work, for example that a piece of a file was read or a picture was decoded. Code that waits
 * for such work only gives up if no step is reported for a long time. So on slow computers, everything takes longer but
 * nothing is left out.
 */
export function noteStep(): void {
  steps++;
}

export const stepsTaken = (): number => steps;
