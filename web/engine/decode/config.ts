import type { InputVideoTrack } from "mediabunny";

/**
 * Media elements show films below this height, in pixels, in SD colours if the film doesn't name its colours.
 * Decoders would use HD colours, so they are told to use SD ones.
 */
const SD_HEIGHT = 720;
const SD_COLOURS: VideoColorSpaceInit = {
  matrix: "smpte170m",
  primaries: "smpte170m",
  transfer: "smpte170m",
  fullRange: false,
};
/** Codecs for which media elements use the SD colours at any size. */
const SD_CODECS = /^(vp09|av01)/;

/** Returns the decoder configuration for a film's track; null if the browser can't decode the track. */
export async function decoderConfig(track: InputVideoTrack): Promise<VideoDecoderConfig | null> {
  const found = await track.getDecoderConfig();
  if (!found) return null;
  const { matrix, primaries, transfer } = found.colorSpace ?? {};
  const small = SD_CODECS.test(found.codec) || (await track.getCodedHeight()) < SD_HEIGHT;
  return small && !(matrix || primaries || transfer) ? { ...found, colorSpace: SD_COLOURS } : found;
}
