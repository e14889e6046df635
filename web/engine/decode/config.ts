import type { InputVideoTrack } from "mediabunny";

/**
 * Height in pixels from which on films count as HD. If a lower film doesn't name its colour space, media elements
 * show it in the SD colour space. Decoders would use the HD one, so they are told to use SD.
 */
const SD_HEIGHT = 720;
const SD_COLOURS: VideoColorSpaceInit = {
  matrix: "smpte170m",
  primaries: "smpte170m",
  transfer: "smpte170m",
  fullRange: false,
};
/** Codecs for which media elements use the colours of standard-definition video, whatever the size of the picture. */
const SD_CODECS = /^(vp09|av01)/;

/** Returns the decoder configuration for a film's track; null if the browser can't decode the track. */
export async function decoderConfig(track: InputVideoTrack): Promise<VideoDecoderConfig | null> {
  const found = await track.getDecoderConfig();
  if (!found) return null;
  const { matrix, primaries, transfer } = found.colorSpace ?? {};
  const usesSdColours = SD_CODECS.test(found.codec) || (await track.getCodedHeight()) < SD_HEIGHT;
  return usesSdColours && !(matrix || primaries || transfer) ? { ...found, colorSpace: SD_COLOURS } : found;
}
