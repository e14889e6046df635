import { App } from "../../core/app";
import { canvasBytes, MemoryCache } from "../../core/memory";
import { distance } from "./orders";

export interface Preview {
  /** Start of the picture in the file, in seconds. */
  time: number;
  picture: ImageBitmap;
}

/** Stored preview pictures of each film, by URL. */
const films = new Map<string, Set<Preview>>();
/**
 * Limits the memory of all preview pictures. If the limit is exceeded, the cache calls `free` for the pictures that
 * haven't been used for longest. `free` also removes each of them from the set of its film.
 */
const previewCache = new MemoryCache<Preview, Set<Preview>>({
  id: "glimpses",
  kind: "media",
  bytes: (_, { picture }) => canvasBytes(picture),
  free(picturesOfFilm, preview) {
    picturesOfFilm.delete(preview);
    preview.picture.close();
  },
  until: (clear) => App.on("media:released", clear),
});

export function storePreview(url: string, preview: Preview): void {
  const film = films.get(url) ?? new Set();
  films.set(url, film);
  film.add(preview);
  previewCache.keep(preview, film, "nothing");
}

export function nearestPreview(url: string, time: number): Preview | null {
  let best: Preview | null = null;
  for (const preview of films.get(url) ?? []) {
    if (!best || distance(preview.time, time) < distance(best.time, time)) best = preview;
  }
  if (best) previewCache.markVisible(best);
  return best;
}

App.on("media:released", () => films.clear());
