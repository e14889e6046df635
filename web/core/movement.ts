/** How many steps the program's work has taken since the page was opened. */
let steps = 0;

/**
 * Reports that some lasting work has made a step: a piece of a file was read, a picture decoded, a drawing loaded.
 * Whoever waits for such work gives up only if no step is reported for a long time, so on slow computers everything
 * takes longer, but nothing is left out.
 */
export function noteStep(): void {
  steps++;
}

export const stepsTaken = (): number => steps;
