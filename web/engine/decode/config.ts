import type { InputVideoTrack } from "mediabunny";

/** What media elements take for films that do not name their colours; decoders would take those of large ones. */
const SMALL = 720;
const SMALL_COLOURS: VideoColorSpaceInit = {
  matrix: "smpte170m",
  primaries: "smpte170m",
  transfer: "smpte170m",
  fullRange: false,
};
/** These are shown in the colours of small films at any size. */
const ALWAYS_SMALL = /^(vp09|av01)/;

/** What the decoder is told about the film; null when the browser has none for it. */
export async function decoderConfig(track: InputVideoTrack): Promise<VideoDecoderConfig | null> {
  const found = await track.getDecoderConfig();
  if (!found) return null;
  const { matrix, primaries, transfer } = found.colorSpace ?? {};
  const small = ALWAYS_SMALL.test(found.codec) || (await track.getCodedHeight()) < SMALL;
  return small && !(matrix || primaries || transfer) ? { ...found, colorSpace: SMALL_COLOURS } : found;
}
