/** The sound codecs of exported films, by the names that the MP4 writer uses. */
export type SoundCodec = "aac" | "opus";

interface SoundCodecDef {
  /** Name of the codec in messages to the user. */
  name: string;
  /** Name of the codec in the browser's WebCodecs interface. */
  id: string;
  /** Minimum number of sound samples in a packet of this codec. */
  leastSamples: number;
  /** Returns the usual duration of a packet in seconds, for encoders that don't report it. */
  packetSeconds(sampleRate: number): number;
  /** Whether phones and tablets of all makers can play this codec in an MP4 file. */
  isPlayedEverywhere: boolean;
}

const AAC_SAMPLES = 1024;

export const SOUND_CODECS: Record<SoundCodec, SoundCodecDef> = {
  aac: {
    name: "AAC",
    id: "mp4a.40.2",
    leastSamples: AAC_SAMPLES,
    packetSeconds: (sampleRate) => AAC_SAMPLES / sampleRate,
    isPlayedEverywhere: true,
  },
  opus: {
    name: "Opus",
    id: "opus",
    leastSamples: 480,
    packetSeconds: () => 0.02,
    isPlayedEverywhere: false,
  },
};

/** Returns the codec of an encoder's configuration. */
export function soundCodecOf({ codec }: Pick<AudioEncoderConfig, "codec">): SoundCodec {
  const found = (Object.keys(SOUND_CODECS) as SoundCodec[]).find((key) => SOUND_CODECS[key].id === codec);
  if (!found) throw new Error(`Chưa có mã tiếng ${codec}`);
  return found;
}
