import type { EncodedPacketSink, Input, InputTrack } from "mediabunny";
import { openInput } from "../decode/input";
import { limited } from "../time-limit";

/** Files without an index are read to their end for it. Of those that take longer, the length is believed. */
const LIMIT = 5000;
/** Seconds by which tracks may end before the length that the file names. */
const MISSING = 0.5;

export interface TrackFacts {
  /** As people know it. */
  codec: string;
  decodable: boolean;
}

export interface FilmFacts {
  pictures: TrackFacts | null;
  sound: TrackFacts | null;
  /** When the first picture is shown. */
  begin: number;
  /** Where what can be read ends. */
  end: number;
}

/** Names of codings by what files call them, in the order in which they are tried. */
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

async function trackFacts(track: InputTrack | null): Promise<TrackFacts | null> {
  if (!track) return null;
  const name = String((await track.getCodec()) ?? (await track.getInternalCodecId()) ?? "?");
  const codec = CODECS.find(([pattern]) => pattern.test(name))?.[1] ?? name.toUpperCase();
  return { codec, decodable: await track.canDecode() };
}

/** The tables of a broken download name packets behind its end: the last one that is there is sought among them. */
async function lastAmong(packets: EncodedPacketSink, length: number): Promise<number> {
  let [there, gone] = [0, length];
  while (gone - there > 0.01) {
    const middle = (there + gone) / 2;
    if (await packets.getPacket(middle).catch(() => null)) there = middle;
    else gone = middle;
  }
  return there;
}

async function endOf(track: InputTrack, length: number): Promise<number> {
  const { EncodedPacketSink } = await import("mediabunny");
  const packets = new EncodedPacketSink(track);
  const last = await packets.getPacket(Number.POSITIVE_INFINITY).catch(() => null);
  return last ? last.timestamp + last.duration : lastAmong(packets, length);
}

/**
 * Where the last track ends, when that is well before the length. Films that begin late may have named their length
 * without the delay.
 */
async function readableEnd(tracks: readonly InputTrack[], length: number, begin: number): Promise<number> {
  const ends = Promise.all(tracks.map((track) => endOf(track, length)));
  const end = await limited(ends, LIMIT, "").then(
    (all) => Math.max(0, ...all),
    () => length,
  );
  return end && (end < length - MISSING || (begin && end > length)) ? end : length;
}

async function read(input: Input, length: number): Promise<FilmFacts> {
  const [video, audio] = [await input.getPrimaryVideoTrack(), await input.getPrimaryAudioTrack()];
  const tracks = [video, audio].filter((track) => track !== null);
  const begin = Math.max(0, (await video?.getFirstTimestamp()) ?? 0);
  return {
    pictures: await trackFacts(video),
    sound: await trackFacts(audio),
    begin,
    end: await readableEnd(tracks, length, begin),
  };
}

/** What a film or a sound holds; `length` is what a media element takes for its length. Fails for unknown files. */
export async function filmFacts(file: Blob, length = 0): Promise<FilmFacts> {
  const input = await openInput(file);
  try {
    return await read(input, length);
  } finally {
    input.dispose();
  }
}

/** Whether a film has a sound track, whatever its coding. Fails for unknown files. */
export async function hasSound(file: Blob): Promise<boolean> {
  const input = await openInput(file);
  try {
    return (await input.getPrimaryAudioTrack()) !== null;
  } finally {
    input.dispose();
  }
}
