import type { EncodedPacketSink, Input, InputTrack } from "mediabunny";
import { openInput } from "../decode/input";
import { playedSoundTrack } from "../decode/sound-track";
import { limited } from "../time-limit";

/**
 * Milliseconds to search for the end of a film. Files without an index must be read completely for this. If that
 * takes longer, the duration named in the file is used.
 */
const END_TIMEOUT_MS = 5000;
/**
 * If a film's tracks end more than this many seconds before the duration stated in the file, the end of the film
 * counts as missing.
 */
const MAX_MISSING_SECONDS = 0.5;

export interface TrackFacts {
  /** Common name of the codec, such as "H.264". */
  codec: string;
  decodable: boolean;
}

export interface FilmFacts {
  pictures: TrackFacts | null;
  sound: TrackFacts | null;
  /** Start of the first picture, in seconds. */
  begin: number;
  /** Time up to which the film can be played, in seconds; 0 if that wasn't determined. */
  end: number;
}

/** Common names of codecs, by patterns for their names in files. The first match is used. */
const CODECS: [RegExp, string][] = [
  [/^avc/, "H.264"],
  [/^hevc/, "H.265 (HEVC)"],
  [/^(prores|ap)/i, "ProRes"],
  [/jpe?g|mjp/i, "Motion JPEG"],
  [/^mp4v|mpeg4/i, "MPEG-4"],
  [/^s?263/i, "H.263"],
  [/^eac3/, "E-AC-3"],
  [/^ac3/, "AC-3"],
  [/dts/i, "DTS"],
  [/samr|sawb|amr/i, "AMR"],
];

/** Containers in which browsers are asked for a codec. */
const CONTAINERS = ["video/mp4", "video/webm", "audio/mpeg"];

/** Whether media elements can play a track. */
async function isPlayable(track: InputTrack): Promise<boolean> {
  const codec = await track.getCodecParameterString();
  const player = document.createElement("video");
  const plays = (container: string) => player.canPlayType(`${container}; codecs="${codec}"`) !== "";
  return codec !== null && (/^(pcm|alaw|ulaw)/.test(codec) || CONTAINERS.some(plays));
}

/**
 * Without HTTPS, browsers offer no decoders to the page. A sound then counts as decodable if media elements can play
 * it.
 */
const isDecodable = (track: InputTrack): Promise<boolean> =>
  "AudioDecoder" in globalThis ? track.canDecode() : isPlayable(track);

async function trackFacts(track: InputTrack | null): Promise<TrackFacts | null> {
  if (!track) return null;
  const name = String((await track.getCodec()) ?? (await track.getInternalCodecId()) ?? "?");
  const codec = CODECS.find(([pattern]) => pattern.test(name))?.[1] ?? name.toUpperCase();
  return { codec, decodable: await isDecodable(track) };
}

/**
 * Returns up to which second an incomplete download contains data. The index also names the missing packets, so the
 * last existing one is found by bisection.
 */
async function endOfData(packets: EncodedPacketSink, length: number): Promise<number> {
  let [lastFound, firstMissing] = [0, length];
  while (firstMissing - lastFound > 0.01) {
    const middle = (lastFound + firstMissing) / 2;
    if (await packets.getPacket(middle).catch(() => null)) lastFound = middle;
    else firstMissing = middle;
  }
  return lastFound;
}

async function trackEnd(track: InputTrack, length: number): Promise<number> {
  const { EncodedPacketSink } = await import("mediabunny");
  const packets = new EncodedPacketSink(track);
  const last = await packets.getPacket(Number.POSITIVE_INFINITY).catch(() => null);
  return last ? last.timestamp + last.duration : endOfData(packets, length);
}

/**
 * Returns the time in seconds at which the film really ends. This is earlier than the stated duration `length` if
 * data are missing at the end. It can be later if the first picture doesn't start at 0, since some files don't
 * include this delay in the stated duration.
 */
async function readableEnd(tracks: readonly InputTrack[], length: number, begin: number): Promise<number> {
  const ends = Promise.all(tracks.map((track) => trackEnd(track, length)));
  const end = await limited(ends, END_TIMEOUT_MS, "").then(
    (all) => Math.max(0, ...all),
    () => length,
  );
  return end && (end < length - MAX_MISSING_SECONDS || (begin && end > length)) ? end : length;
}

async function read(input: Input, length: number): Promise<FilmFacts> {
  const [video, audio] = [await input.getPrimaryVideoTrack(), await playedSoundTrack(input)];
  const tracks = [video, audio].filter((track) => track !== null);
  const begin = Math.max(0, (await video?.getFirstTimestamp()) ?? 0);
  return {
    pictures: await trackFacts(video),
    sound: await trackFacts(audio),
    begin,
    end: length && (await readableEnd(tracks, length, begin)),
  };
}

/**
 * Returns the tracks, start and end of a film or a sound. `length` is the duration that a media element has reported,
 * which may be wrong. If it is omitted, the returned end is 0. Rejects if the format is unknown.
 */
export async function filmFacts(file: Blob, length = 0): Promise<FilmFacts> {
  const input = await openInput(file);
  try {
    return await read(input, length);
  } finally {
    input.dispose();
  }
}

/** Whether a file has a sound track, even one that can't be decoded. Rejects if the format is unknown. */
export async function hasSound(file: Blob): Promise<boolean> {
  const input = await openInput(file);
  try {
    return (await playedSoundTrack(input)) !== null;
  } finally {
    input.dispose();
  }
}

/** Whether a track contains only a cover: one picture in a coding that no browser plays as a film. */
async function isCover(track: InputTrack): Promise<boolean> {
  if (await track.getCodec()) return false;
  const { EncodedPacketSink } = await import("mediabunny");
  const packets = new EncodedPacketSink(track);
  const first = await packets.getFirstPacket({ metadataOnly: true });
  return !(first && (await packets.getNextPacket(first, { metadataOnly: true })));
}

/** Whether a file has sound, but no pictures except for a cover. Rejects if the format is unknown. */
export async function hasOnlySound(file: Blob): Promise<boolean> {
  const input = await openInput(file);
  try {
    for (const track of await input.getVideoTracks()) if (!(await isCover(track))) return false;
    return (await playedSoundTrack(input)) !== null;
  } finally {
    input.dispose();
  }
}
