/*
 * Holds the pictures of each film and finds the nearest to a time. `films` and the memory cache
 * share one set for each film, so a picture that the cache frees also leaves the search.
 */
import { App } from "../../core/app";
import { canvasBytes, MemoryCache } from "../../core/memory";
import { distance } from "./orders";

export interface Glimpse {
  /** When the picture begins, in seconds of the file. */
  time: number;
  picture: ImageBitmap;
}

/** The pictures of each film. */
const films = new Map<string, Set<Glimpse>>();
/** Each picture with those of its film. */
const kept = new MemoryCache<Glimpse, Set<Glimpse>>({
  id: "glimpses",
  kind: "media",
  bytes: (_, { picture }) => canvasBytes(picture),
  free(film, glimpse) {
    film.delete(glimpse);
    glimpse.picture.close();
  },
  until: (clear) => App.on("media:released", clear),
});

export function keep(url: string, glimpse: Glimpse): void {
  const film = films.get(url) ?? new Set();
  films.set(url, film);
  film.add(glimpse);
  kept.keep(glimpse, film, "nothing");
}

export function nearest(url: string, time: number): Glimpse | null {
  let best: Glimpse | null = null;
  for (const glimpse of films.get(url) ?? []) {
    // A picture that begins later counts 0.1 s farther: for 2 s, one at 1.95 (0.05) beats one at
    // 2.01 (0.11).
    if (!best || distance(glimpse.time, time) < distance(best.time, time)) best = glimpse;
  }
  if (best) kept.nowShown(best);
  return best;
}

App.on("media:released", () => films.clear());
