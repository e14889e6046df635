/*
 * Turns the sound of the file at a URL into one `AudioBuffer`. `decodeAudio` opens the file and
 * picks the track, `decodeTrack` collects its decoded parts up to the wanted time, and `joinParts`
 * copies them into the buffer. A result of null means that nothing could be tried or that opening
 * failed, whereas `noTrack` and `error` describe a file that was opened.
 */
import type { InputAudioTrack } from "mediabunny";
import { reasonOf } from "../../core/reasons";
import type { DecodedSound, VideoDecodeSourceApi } from "./api";
import { fileAt, openInput } from "./input";
import { type SoundPart, soundParts } from "./sound-parts";
import { playedSoundTrack } from "./sound-track";

/**
 * Joins the parts of a sound, each at its start time. Encoders add some silence before time 0. This silence isn't
 * part of the sound, so it is left out.
 */
function joinParts(parts: readonly SoundPart[], context: BaseAudioContext): AudioBuffer {
  // The last part sets the length, channel count and rate, so the list must not be empty and must
  // be in order of time.
  const last = parts.at(-1)!;
  const starts = parts.map(({ t, rate }) => Math.round(t * rate));
  const length = starts.at(-1)! + last.channels[0]!.length;
  const buffer = context.createBuffer(last.channels.length, Math.max(1, length), last.rate);
  for (const [i, { channels }] of parts.entries()) {
    const start = starts[i]!;
    for (let channel = 0; channel < buffer.numberOfChannels; channel++) {
      const plane = channels[channel] ?? channels[0]!;
      // A part of 1,024 samples that starts at -1,000 loses its first 1,000, and the other 24 go
      // to position 0. Gaps between parts stay silent, because a new buffer holds zeros.
      buffer.copyToChannel(plane.subarray(Math.max(0, -start)), channel, Math.max(0, start));
    }
  }
  return buffer;
}

async function decodeTrack(
  track: InputAudioTrack,
  context: BaseAudioContext,
  until?: number,
): Promise<DecodedSound> {
  if (!(await track.canDecode())) {
    const codec = (await track.getCodecParameterString()) ?? (await track.getInternalCodecId());
    return { hasTrack: true, error: `AudioDecoder không hỗ trợ ${codec ?? "mã này"}` };
  }
  const parts: SoundPart[] = [];
  try {
    for await (const part of soundParts(track, undefined, until)) parts.push(part);
  } catch (error) {
    // The sound before a damaged part can still be used.
    if (!parts.length) return { hasTrack: true, error: reasonOf(error) };
  }
  return parts.length ? { buffer: joinParts(parts, context) } : { hasTrack: true, error: "không ra mẫu" };
}

export const sound = {
  async decodeAudio(url, context, { maxSec } = {}) {
    if (!url || !("AudioDecoder" in globalThis) || !("EncodedAudioChunk" in globalThis)) return null;
    try {
      const input = await openInput(await fileAt(url));
      try {
        const track = await playedSoundTrack(input);
        // Without this `await`, `finally` would dispose of the input while the track is still
        // being decoded.
        return track ? await decodeTrack(track, context, maxSec) : { noTrack: true };
      } finally {
        input.dispose();
      }
    } catch (error) {
      console.warn("[Tiếng WebCodecs] lỗi:", error);
      return null;
    }
  },
} satisfies Partial<VideoDecodeSourceApi>;
