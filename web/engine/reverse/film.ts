import { VideoDecodeSource } from "../decode/api";
import type { Picture } from "../encode-worker";
import { pictureElement, showPicture } from "../exact-picture";

/** Gives the pictures of a file at rising times, each to keep and close; null when it can't. */
export interface Film {
  at(fileTime: number): Promise<Picture | null>;
  close(): void;
}

async function decoded(url: string): Promise<Film | null> {
  const decoder = await VideoDecodeSource.open(url);
  if (!decoder) return null;
  return {
    at: async (fileTime) => (await decoder.frameAt(fileTime))?.clone() ?? null,
    close: () => decoder.close(),
  };
}

function sought(url: string): Film {
  const video = pictureElement(url);
  return {
    at: async (fileTime) => ((await showPicture(video, fileTime)) ? createImageBitmap(video) : null),
    close() {
      video.removeAttribute("src");
      video.load();
    },
  };
}

/**
 * Decoding from front to back is many times faster than a seek for each picture, but not every file allows it.
 * Where it stops, seeking goes on.
 */
export async function openFilm(url: string): Promise<Film> {
  const decoder = await decoded(url).catch(() => null);
  let film = decoder ?? sought(url);
  return {
    async at(fileTime) {
      const picture = await film.at(fileTime).catch(() => null);
      if (picture || film !== decoder) return picture;
      decoder.close();
      film = sought(url);
      return film.at(fileTime);
    },
    close: () => film.close(),
  };
}
