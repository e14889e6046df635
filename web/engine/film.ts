import { VideoDecodeSource } from "./decode/api";
import { pictureAt } from "./decode/plate";
import type { Picture } from "./encode-worker";
import { showPicture } from "./exact-picture";

/** Gives the pictures of a file at rising times, each to keep and close; null when it can't. */
export interface Film {
  at(fileTime: number): Promise<Picture | null>;
  close(): void;
}

export const sizeOf = (picture: Picture): [width: number, height: number] =>
  "displayWidth" in picture ? [picture.displayWidth, picture.displayHeight] : [picture.width, picture.height];

async function decoded(url: string): Promise<Film | null> {
  const decoder = await VideoDecodeSource.open(url);
  if (!decoder) return null;
  const { rotation, flip } = decoder.info.turn;
  return {
    async at(fileTime) {
      if (!(rotation || flip)) return (await decoder.frameAt(fileTime))?.clone() ?? null;
      const picture = await pictureAt(decoder, fileTime);
      return picture && createImageBitmap(picture.whole);
    },
    close: () => decoder.close(),
  };
}

/** An element that only serves to take pictures from; it makes no sound. */
function sought(url: string): Film {
  const video = document.createElement("video");
  Object.assign(video, { muted: true, playsInline: true, preload: "auto", src: url });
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
