import type { EncodedPacketSink, Input } from "mediabunny";
import { fileAt, openInput } from "./input";

interface Film {
  input: Input;
  packets: EncodedPacketSink;
  /** Start of the first picture, in seconds. */
  begin: number;
  /** Whether browsers may show a wrong picture of this film after a seek. */
  showsWrongPictures: boolean;
}

/** The films used last, by URL. They stay open, because each seek in a film looks up when a picture starts. */
const films = new Map<string, Promise<Film | null>>();
const MAX_OPEN_FILMS = 6;

async function openFilm(url: string): Promise<Film | null> {
  const { EncodedPacketSink, MatroskaInputFormat } = await import("mediabunny");
  const input = await openInput(await fileAt(url));
  const track = await input.getPrimaryVideoTrack();
  if (!track) return null;
  const begin = await track.getFirstTimestamp();
  const showsWrongPictures = begin !== 0 || (await input.getFormat()) instanceof MatroskaInputFormat;
  return { input, packets: new EncodedPacketSink(track), begin, showsWrongPictures };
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

const missing = new WeakMap<Blob, Promise<boolean>>();

/**
 * Whether browsers may show a wrong picture of a film after a seek. If the first picture doesn't start at 0, as in many
 * fragmented files, browsers miss the pictures right after a keyframe. In Matroska files, browsers may show a
 * neighbouring picture if the pictures follow each other at irregular times. They may also show a later picture if the
 * film has no sound yet at the requested time.
 */
export async function mayMissPictures(url: string): Promise<boolean> {
  const file = await fileAt(url).catch(() => null);
  if (!file) return false;
  const known = missing.get(file) ?? filmAt(url).then((film) => film?.showsWrongPictures ?? false);
  missing.set(file, known);
  return known;
}

/**
 * Returns the earliest time, in seconds, to which browsers can go in a film. In Matroska files with H.264 or H.265
 * pictures, that is the first sound, even if there are pictures before it. In all other films, it is 0.
 */
export async function earliestTime(url: string): Promise<number> {
  const { MatroskaInputFormat } = await import("mediabunny");
  const input = (await filmAt(url))?.input;
  const codec = await (await input?.getPrimaryVideoTrack())?.getCodec();
  if (!input || !(codec === "avc" || codec === "hevc")) return 0;
  if (!((await input.getFormat()) instanceof MatroskaInputFormat)) return 0;
  const sounds = await input.getAudioTracks();
  return sounds.length
    ? Math.min(...(await Promise.all(sounds.map((track) => track.getFirstTimestamp()))))
    : 0;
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
