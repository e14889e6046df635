import { VideoDecodeSource } from "../decode-api";
import { pictureElement, showPicture } from "../exact-picture";

/** Gives the pictures of a file at rising times, each valid until the next is asked for; null when it can't. */
export interface Film {
  at(fileTime: number): Promise<Picture | null>;
  close(): void;
}

export interface Picture {
  source: CanvasImageSource;
  w: number;
  h: number;
}

async function decoded(url: string): Promise<Film | null> {
  const decoder = await VideoDecodeSource.open(url);
  if (!decoder) return null;
  return {
    async at(fileTime) {
      const frame = await decoder.frameAt(fileTime);
      return frame ? { source: frame, w: frame.displayWidth, h: frame.displayHeight } : null;
    },
    close: () => decoder.close(),
  };
}

function sought(url: string): Film {
  const video = pictureElement(url);
  /** A moment inside the last picture, once it is known that the pictures end before the sound. */
  let last = Number.POSITIVE_INFINITY;
  return {
    async at(fileTime) {
      const shown = await showPicture(video, Math.min(fileTime, last));
      if (!shown) return null;
      if (shown.to < fileTime) last = Math.min(last, (shown.from + shown.to) / 2);
      return { source: video, w: video.videoWidth, h: video.videoHeight };
    },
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
  let film = await decoded(url).catch(() => null);
  const fallBack = (): Film => {
    film?.close();
    film = sought(url);
    return film;
  };
  let seeking = !film;
  film ??= sought(url);
  return {
    async at(fileTime) {
      const picture = await film!.at(fileTime).catch(() => null);
      if (picture || seeking) return picture;
      seeking = true;
      return fallBack().at(fileTime);
    },
    close: () => film!.close(),
  };
}
