/** The codecs by the names that the MP4 writer gives them. */
export type SoundCodec = "aac" | "opus";

interface SoundCodecDef {
  /** How reports call the codec. */
  name: string;
  /** What browsers call the codec. */
  id: string;
  /** The fewest samples that a packet holds. */
  leastSamples: number;
  /** The usual length of a packet in seconds, for encoders that don't tell. */
  packetSeconds(sampleRate: number): number;
  /** Phones and tablets of every maker play such sound in an MP4. */
  isPlayedEverywhere: boolean;
}

const AAC_SAMPLES = 1024;

/** The codecs of the sound in exported films. */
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

/** The codec of an encoder's configuration. */
export function soundCodecOf({ codec }: Pick<AudioEncoderConfig, "codec">): SoundCodec {
  const found = (Object.keys(SOUND_CODECS) as SoundCodec[]).find((key) => SOUND_CODECS[key].id === codec);
  if (!found) throw new Error(`Chưa có mã tiếng ${codec}`);
  return found;
}
