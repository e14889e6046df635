/** From the press of the start button to the end of what it began there is one capture. */
let taken = false;

export const isTaken = (): boolean => taken;

export function takeTurn(): boolean {
  if (taken) return false;
  taken = true;
  return true;
}

export function endTurn(): void {
  taken = false;
}
