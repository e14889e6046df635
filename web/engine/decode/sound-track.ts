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

/**
 * The byte at this position in the description of an AAC sound tells its channels. The value 4 means left, right,
 * centre and back.
 */
const AAC_CHANNELS_BYTE = 1;
const CENTRE_AND_BACK = 4;

/**
 * Whether, in a sound with four channels, the third one is the centre, which contains the speech, and the fourth one
 * the back. In other sounds with four channels, both are back channels.
 */
export async function hasCentreOfFour(track: InputAudioTrack): Promise<boolean> {
  if ((await track.getNumberOfChannels()) !== 4 || (await track.getCodec()) !== "aac") return false;
  const { description } = (await track.getDecoderConfig()) ?? {};
  if (!description) return true;
  const bytes = ArrayBuffer.isView(description)
    ? new Uint8Array(description.buffer, description.byteOffset, description.byteLength)
    : new Uint8Array(description);
  return ((bytes[AAC_CHANNELS_BYTE]! >> 3) & 15) === CENTRE_AND_BACK;
}
