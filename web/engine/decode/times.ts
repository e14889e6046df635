import type { EncodedPacketSink, Input } from "mediabunny";
import { fileAt, openInput } from "./input";

interface Film {
  input: Input;
  packets: EncodedPacketSink;
  /** Start of the first picture, in seconds. */
  begin: number;
}

/** The films used last, by URL. They stay open, because each seek in a film looks up when a picture starts. */
const films = new Map<string, Promise<Film | null>>();
const MAX_OPEN_FILMS = 6;

async function openFilm(url: string): Promise<Film | null> {
  const { EncodedPacketSink } = await import("mediabunny");
  const input = await openInput(await fileAt(url));
  const track = await input.getPrimaryVideoTrack();
  return track && { input, packets: new EncodedPacketSink(track), begin: await track.getFirstTimestamp() };
}

function filmAt(url: string): Promise<Film | null> {
  const film = films.get(url) ?? openFilm(url).catch(() => null);
  films.delete(url);
  films.set(url, film);
  for (const [oldest, old] of films) {
    if (films.size <= MAX_OPEN_FILMS) break;
    films.delete(oldest);
    old.then((one) => one?.input.dispose());
  }
  return film;
}

const firstStarts = new WeakMap<Blob, Promise<number>>();

/** Returns when the first picture of a film starts, in seconds; 0 if the file can't be read. */
export async function firstPictureStart(url: string): Promise<number> {
  const file = await fileAt(url).catch(() => null);
  if (!file) return 0;
  const known = firstStarts.get(file) ?? filmAt(url).then((film) => film?.begin ?? 0);
  firstStarts.set(file, known);
  return known;
}

/**
 * Returns the start time of the picture that the film shows at `fileTime`. Both times are in seconds from the start
 * of the file. Returns null if the file can't be read.
 */
export async function pictureStart(url: string, fileTime: number): Promise<number | null> {
  try {
    const film = await filmAt(url);
    if (!film) return null;
    const packet = await film.packets.getPacket(fileTime, { metadataOnly: true });
    return packet?.timestamp ?? film.begin;
  } catch {
    return null;
  }
}
