/** Elements whose picture isn't that of the playhead yet, as they weren't sent there or are still on their way. */
export const away = new WeakSet<HTMLMediaElement>();

/** Media elements refuse many things for a moment; the next frame asks again. */
export function attempt(act: () => unknown): void {
  try {
    const result = act();
    if (result instanceof Promise) result.catch(() => {});
  } catch {
    // Refused: tried again with the next frame.
  }
}

/** What moves the playhead: too fast for exact pictures, or not at all for a while. */
export const hand = { hurries: false, rests: true };

function arrival(element: HTMLMediaElement): Promise<void> {
  return new Promise((resolve) => {
    const listening = new AbortController();
    for (const event of ["seeked", "emptied", "error"]) {
      const done = () => {
        listening.abort();
        resolve();
      };
      element.addEventListener(event, done, { signal: listening.signal });
    }
  });
}

/** Where elements go next. */
const next = new WeakMap<HTMLMediaElement, number>();
const followed = new WeakSet<HTMLMediaElement>();

async function follow(element: HTMLMediaElement): Promise<void> {
  followed.add(element);
  for (let time = next.get(element); time !== undefined; time = next.get(element)) {
    if (element.seeking) {
      await arrival(element);
      continue;
    }
    next.delete(element);
    attempt(() => {
      element.currentTime = time;
    });
  }
  followed.delete(element);
}

/**
 * Sends an element to a time. One that is still on its way gets there first and shows its picture: sent on before, as a
 * moving playhead would do, it would show none until the hand rests.
 */
export function seekInTurn(element: HTMLMediaElement, time: number): void {
  next.set(element, time);
  if (!followed.has(element)) follow(element);
}

/** Not where it was last sent to. */
export const isGoing = (element: HTMLMediaElement): boolean => element.seeking || next.has(element);

/** The element stays where it is being sent now. */
export function forgetNextSeek(element: HTMLMediaElement): void {
  next.delete(element);
}
