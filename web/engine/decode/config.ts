import type { InputVideoTrack } from "mediabunny";

/**
 * Videos with fewer rows of pixels than this are standard definition (SD). If an SD video doesn't name its colour
 * space, media elements use `SD_COLOURS`, but decoders would use the colours of HD. So decoders are told to use
 * `SD_COLOURS`.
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
