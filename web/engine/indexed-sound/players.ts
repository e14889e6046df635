/** Elements that play sound files. */
const players = new Set<WeakRef<HTMLMediaElement>>();

/** Returns all elements with an open sound file, including those of deleted layers that undo can restore. */
export function soundPlayers(): HTMLMediaElement[] {
  for (const player of players) if (!player.deref()?.hasAttribute("src")) players.delete(player);
  return [...players].flatMap((player) => player.deref() ?? []);
}

export function addPlayer(element: HTMLMediaElement): void {
  if (!soundPlayers().includes(element)) players.add(new WeakRef(element));
}

/** Elements that will soon play another file, a copy of the present one. The value is the address of this copy. */
export const nextAddresses = new WeakMap<HTMLMediaElement, string>();

/**
 * Returns the addresses of all files that players of sounds have open or will open soon. Some of these files are copies
 * that the program has made of a sound file.
 */
export const neededAddresses = (): ReadonlySet<string> =>
  new Set(soundPlayers().flatMap((player) => [player.src, nextAddresses.get(player) ?? player.src]));
