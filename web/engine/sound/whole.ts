import { fileAt, openInput } from "../decode/input";
import type { MediaSoundApi } from "./api";

/** Files above this size are not taken into memory whole; their sound is read piece by piece. */
const LARGE = 512 * 1024 * 1024;

/** Sound may begin later than the pictures of its file. Browsers leave that time out when they decode it. */
async function startOf(file: Blob): Promise<number> {
  const input = await openInput(file);
  try {
    const track = await input.getPrimaryAudioTrack();
    return Math.max(0, (await track?.getFirstTimestamp()) ?? 0);
  } finally {
    input.dispose();
  }
}

function delayed(context: BaseAudioContext, sound: AudioBuffer, seconds: number): AudioBuffer {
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
    if (file.size > LARGE) throw new Error("Tệp quá lớn");
    const sound = await context.decodeAudioData(await file.arrayBuffer());
    return delayed(context, sound, await startOf(file).catch(() => 0));
  },
} satisfies Partial<MediaSoundApi>;
