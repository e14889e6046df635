import { App } from "../../core/app";
import { canvasBytes, memoryHolders } from "../../core/memory";
import { distance } from "./orders";

export interface Glimpse {
  /** When the picture begins, in seconds of the file. */
  time: number;
  picture: ImageBitmap;
}

const MOST_BYTES = 96 * 1024 * 1024;
/** The pictures of each film, and all of them by age. */
const films = new Map<string, Set<Glimpse>>();
const ages = new Map<Glimpse, Set<Glimpse>>();
let bytes = 0;

function forget(most: number): void {
  for (const [glimpse, film] of ages) {
    if (bytes <= most) return;
    bytes -= canvasBytes(glimpse.picture);
    film.delete(glimpse);
    ages.delete(glimpse);
    glimpse.picture.close();
  }
}

export function keep(url: string, glimpse: Glimpse): void {
  const film = films.get(url) ?? new Set();
  films.set(url, film);
  film.add(glimpse);
  ages.set(glimpse, film);
  bytes += canvasBytes(glimpse.picture);
  forget(MOST_BYTES);
}

export function nearest(url: string, time: number): Glimpse | null {
  let best: Glimpse | null = null;
  for (const glimpse of films.get(url) ?? []) {
    if (!best || distance(glimpse.time, time) < distance(best.time, time)) best = glimpse;
  }
  return best;
}

function forgetAll(): void {
  forget(0);
  films.clear();
}

memoryHolders.add({ id: "glimpses", kind: "media", bytes: () => bytes, free: forgetAll });
App.on("media:released", forgetAll);
