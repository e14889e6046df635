import { App } from "../../core/app";
import type { LayerRuntime } from "../../core/records";
import type { Picture } from "../../engine/encode-worker";
import { SEEK_OFFSET_SECONDS } from "../../engine/exact-picture";
import { type Film, openFilm } from "../../engine/film";
import { Media } from "../../engine/media/api";
import { isNeeded } from "../on-show";

interface PictureRequest {
  /** Runtime data of the layer that shows the picture. */
  rt: LayerRuntime;
  mediaId: string;
  /** Time of the picture in the film, in seconds. */
  time: number;
  resolve(picture: Picture | null): void;
}

/** Milliseconds before the first picture is read. Meanwhile, the viewer finds out which pictures it needs. */
const START_DELAY_MS = 30;

const waiting: PictureRequest[] = [];
let isReading = false;

/** The film that was read last. Its pictures can only be read from front to back. */
let open: { file: Blob | undefined; time: number; film: Film } | null = null;

function closeFilm(): void {
  open?.film.close();
  open = null;
}

/** Whether the open film can be read on until it shows this picture. */
const isInRestOfOpenFilm = ({ mediaId, time }: PictureRequest): boolean =>
  open !== null && open.file === Media.get(mediaId)?.file && time >= open.time;

/**
 * Returns the picture to read next. A picture that the viewer needs now comes first. Otherwise, this is the next
 * picture in the open film or, if there is none, the first one in another film.
 */
function takeNext(): PictureRequest | undefined {
  const inOpenFilm = waiting.filter(isInRestOfOpenFilm);
  const candidates = inOpenFilm.length
    ? inOpenFilm
    : waiting.filter(({ mediaId }) => mediaId === waiting[0]?.mediaId);
  const [earliest] = candidates.sort((a, b) => a.time - b.time);
  const next = waiting.find(({ rt }) => isNeeded(rt)) ?? earliest;
  if (next) waiting.splice(waiting.indexOf(next), 1);
  return next;
}

async function read(request: PictureRequest): Promise<Picture | null> {
  const { mediaId, time } = request;
  if (!isInRestOfOpenFilm(request)) {
    closeFilm();
    const { url = "", file } = Media.get(mediaId) ?? {};
    open = { file, time: time, film: await openFilm(url) };
  }
  const { film } = Object.assign(open!, { time });
  const picture = await film.at(time + SEEK_OFFSET_SECONDS).catch(() => null);
  if (!picture) closeFilm();
  return picture;
}

async function readWaiting(): Promise<void> {
  isReading = true;
  await new Promise((resolve) => setTimeout(resolve, START_DELAY_MS));
  for (let next = takeNext(); next; next = takeNext()) next.resolve(await read(next));
  closeFilm();
  isReading = false;
}

/**
 * Reads one picture of a film for a layer; null if that fails. The pictures for all layers are read one after another,
 * since many decoders at once would leave a slow computer without memory. A film is read only once for all its pictures.
 */
export const singlePicture = (rt: LayerRuntime, mediaId: string, time: number): Promise<Picture | null> =>
  new Promise((resolve) => {
    waiting.push({ rt, mediaId, time, resolve });
    if (!isReading) void readWaiting();
  });

App.on("media:released", () => {
  for (const { resolve } of waiting.splice(0)) resolve(null);
});
