import type { Input, InputAudioTrack } from "mediabunny";

/**
 * Returns the sound track that media elements play, or null if the file has no sound.
 *
 * In MP4 and QuickTime files, browsers play the first enabled track, even if they can't decode it. In files of other
 * formats, they play the first track that they can decode, whichever is marked as the default.
 */
export async function playedSoundTrack(input: Input): Promise<InputAudioTrack | null> {
  const { IsobmffInputFormat } = await import("mediabunny");
  const tracks = await input.getAudioTracks();
  const first = tracks[0] ?? null;
  if (tracks.length < 2) return first;
  const isMp4 = (await input.getFormat()) instanceof IsobmffInputFormat;
  for (const track of tracks) {
    if (isMp4 ? (await track.getDisposition()).default : await track.canDecode()) return track;
  }
  return first;
}
