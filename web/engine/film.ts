import { VideoDecodeSource } from "./decode/api";
import { pictureAt } from "./decode/film-pictures";
import type { Picture } from "./encode-worker";
import { showPicture } from "./exact-picture";
import { hasCard } from "./gpu";

/**
 * Delivers pictures of a video file. The requested times must rise. The caller closes each picture; null means that
 * the picture can't be read.
 */
export interface Film {
  at(fileTime: number): Promise<Picture | null>;
  close(): void;
}

export const pictureSize = (picture: Picture): [width: number, height: number] =>
  "displayWidth" in picture ? [picture.displayWidth, picture.displayHeight] : [picture.width, picture.height];

/**
 * Returns a copy of a decoded frame. If there is a graphics card, it converts the frame's colours now, as it does for
 * the viewer. Browsers would convert them less exactly when callers draw the frame on canvases in main memory.
 */
const copyOf = async (frame: VideoFrame): Promise<Picture> =>
  hasCard() ? createImageBitmap(frame) : frame.clone();

async function openByDecoding(url: string): Promise<Film | null> {
  const decoder = await VideoDecodeSource.open(url);
  if (!decoder) return null;
  const { rotation, flip } = decoder.info.turn;
  return {
    async at(fileTime) {
      if (!(rotation || flip)) {
        const frame = await decoder.frameAt(fileTime);
        return frame && copyOf(frame);
      }
      const picture = await pictureAt(decoder, fileTime);
      return picture && createImageBitmap(picture.whole);
    },
    close: () => decoder.close(),
  };
}

/** Reads pictures by seeking a media element, which is muted. */
function openBySeeking(url: string): Film {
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
 * Opens a video file to take pictures from. Decoding from front to back is many times faster than a seek for each
 * picture, but doesn't work with every file. When decoding fails, seeking takes over.
 */
export async function openFilm(url: string): Promise<Film> {
  const decoder = await openByDecoding(url).catch(() => null);
  let film = decoder ?? openBySeeking(url);
  return {
    async at(fileTime) {
      const picture = await film.at(fileTime).catch(() => null);
      if (picture || film !== decoder) return picture;
      decoder.close();
      film = openBySeeking(url);
      return film.at(fileTime);
    },
    close: () => film.close(),
  };
}
