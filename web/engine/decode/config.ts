import type { InputVideoTrack } from "mediabunny";

/**
 * Videos with fewer rows of pixels than this are standard definition (SD). If a video doesn't name its colour space,
 * media elements use `SD_COLOURS` or `HD_COLOURS`, depending on its size. Decoders don't follow this rule by
 * themselves, so they are told which colours to use.
 */
const SD_HEIGHT = 720;
const SD_COLOURS: VideoColorSpaceInit = {
  matrix: "smpte170m",
  primaries: "smpte170m",
  transfer: "smpte170m",
};
const HD_COLOURS: VideoColorSpaceInit = {
  matrix: "bt709",
  primaries: "bt709",
  transfer: "bt709",
};
/**
 * Codecs whose usual colours don't depend on the size of the picture. If a video with such a codec names no colour
 * space, media elements use the colours of HD on computers with a graphics card, and those of SD on others.
 */
const SIZELESS_CODECS = /^(vp09|av01)/;

/**
 * Returns the decoder configuration for a film's track; null if the browser can't decode the track. `hasCard`: whether
 * a graphics card draws the page.
 */
export async function decoderConfig(
  track: InputVideoTrack,
  hasCard: boolean,
): Promise<VideoDecoderConfig | null> {
  const found = await track.getDecoderConfig();
  if (!found) return null;
  const { matrix, primaries, transfer, fullRange } = found.colorSpace ?? {};
  if (matrix || primaries || transfer) return found;
  const usesSdColours = SIZELESS_CODECS.test(found.codec)
    ? !hasCard
    : (await track.getCodedHeight()) < SD_HEIGHT;
  const colours = usesSdColours ? SD_COLOURS : HD_COLOURS;
  return { ...found, colorSpace: { ...colours, fullRange: fullRange ?? false } };
}
