import { fileAt, openInput } from "../decode/input";
import { playedSoundTrack } from "../decode/sound-track";
import type { MediaSoundApi } from "./api";

/**
 * Maximum size, in bytes, of files that are loaded into memory as a whole. The sound of larger files is read part by
 * part.
 */
const MAX_FILE_BYTES = 512 * 1024 * 1024;

/**
 * Returns when the sound of a file starts, in seconds. Sound may start later than the pictures, and browsers leave
 * out this delay when they decode the sound.
 */
async function soundStart(file: Blob): Promise<number> {
  const input = await openInput(file);
  try {
    const track = await playedSoundTrack(input);
    return Math.max(0, (await track?.getFirstTimestamp()) ?? 0);
  } finally {
    input.dispose();
  }
}

function withSilenceBefore(context: BaseAudioContext, sound: AudioBuffer, seconds: number): AudioBuffer {
  const silence = Math.round(seconds * sound.sampleRate);
  if (!silence) return sound;
  const { numberOfChannels, length, sampleRate } = sound;
  const buffer = context.createBuffer(numberOfChannels, silence + length, sampleRate);
  for (let i = 0; i < numberOfChannels; i++) buffer.copyToChannel(sound.getChannelData(i), i, silence);
  return buffer;
}

export const whole = {
  async decodeFile(context, url) {
    const file = await fileAt(url);
    if (file.size > MAX_FILE_BYTES) throw new Error("Tệp quá lớn");
    const sound = await context.decodeAudioData(await file.arrayBuffer());
    return withSilenceBefore(context, sound, await soundStart(file).catch(() => 0));
  },
} satisfies Partial<MediaSoundApi>;
