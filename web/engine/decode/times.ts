import type { EncodedPacketSink, Input } from "mediabunny";
import { fileAt, openInput } from "./input";

interface Film {
  input: Input;
  packets: EncodedPacketSink;
  /** When its first picture is shown. */
  begin: number;
}

/** The films asked for last stay open: whoever steps through one asks again and again. */
const films = new Map<string, Promise<Film | null>>();
const MOST_OPEN = 6;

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
    if (films.size <= MOST_OPEN) break;
    films.delete(oldest);
    old.then((one) => one?.input.dispose());
  }
  return film;
}

const begins = new WeakMap<Blob, Promise<number>>();

/** When the first picture of a film is shown; 0 where the file can't be read. */
export async function firstBegin(url: string): Promise<number> {
  const file = await fileAt(url).catch(() => null);
  if (!file) return 0;
  const known = begins.get(file) ?? filmAt(url).then((film) => film?.begin ?? 0);
  begins.set(file, known);
  return known;
}

/**
 * When the picture of a file time begins, by the times in the file: media elements only guess how long a picture
 * lasts. Null where the file can't be read.
 */
export async function pictureBegin(url: string, fileTime: number): Promise<number | null> {
  try {
    const film = await filmAt(url);
    if (!film) return null;
    const packet = await film.packets.getPacket(fileTime, { metadataOnly: true });
    return packet?.timestamp ?? film.begin;
  } catch {
    return null;
  }
}
