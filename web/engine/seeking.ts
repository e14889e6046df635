import { keyBegin } from "./decode/times";

/** Media elements refuse many things for a moment; the next frame asks again. */
export function attempt(act: () => unknown): void {
  try {
    const result = act();
    if (result instanceof Promise) result.catch(() => {});
  } catch {
    // Refused: tried again with the next frame.
  }
}

/** The playhead is being dragged too fast for exact pictures. */
export const hand = { hurries: false };

/** So far behind a key frame exact pictures still come at once, in seconds: browsers decode all from there on. */
const NEAR_KEY = 0.5;
const SAME = 0.002;

/** What can be shown quickly near a time. */
async function nearby(element: HTMLMediaElement, time: number): Promise<number> {
  const key = await keyBegin(element.currentSrc, time);
  return key === null || time - key < NEAR_KEY ? time : key + SAME / 2;
}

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
  for (let time = next.get(element); time !== undefined; time = next.get(element)) {
    if (element.seeking) {
      await arrival(element);
      continue;
    }
    const exact = !hand.hurries || !(element instanceof HTMLVideoElement);
    const place = exact ? time : await nearby(element, time);
    // The hand may have gone on meanwhile, or rest.
    if (next.get(element) !== time || element.seeking || (!exact && !hand.hurries)) continue;
    next.delete(element);
    if (exact || Math.abs(element.currentTime - place) > SAME) {
      attempt(() => {
        element.currentTime = place;
      });
    }
  }
}

/**
 * Sends an element to a time. One that is still on its way gets there first and shows its picture: sent on before, as a
 * moving playhead would do, it would show none until the hand rests.
 */
export function seekInTurn(element: HTMLMediaElement, time: number): void {
  next.set(element, time);
  if (followed.has(element)) return;
  followed.add(element);
  follow(element).finally(() => followed.delete(element));
}

/** The element stays where it is being sent now. */
export function forgetNextSeek(element: HTMLMediaElement): void {
  next.delete(element);
}
