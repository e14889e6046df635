import type { MediaItem } from "../../core/records";
import { openInput } from "../decode/input";
import type { SoundGap } from "../media/api";

/**
 * Adds the time `back` to each gap in a film's sound. After a seek to this time or later, the sound is right. After a
 * seek to an earlier time, players read the film from the last keyframe before it. If the gap lies in between, the
 * sound behind it is heard too early.
 */
export async function withReturns(
  { file, kind }: MediaItem,
  gaps: readonly SoundGap[],
): Promise<readonly SoundGap[]> {
  if (!gaps.length || !file || kind !== "video") return gaps;
  const { EncodedPacketSink } = await import("mediabunny");
  const input = await openInput(file);
  try {
    const track = await input.getPrimaryVideoTrack();
    if (!track) return gaps;
    const pictures = new EncodedPacketSink(track);
    const found: SoundGap[] = [];
    for (const gap of gaps) {
      let picture = await pictures.getKeyPacket(gap.to, { metadataOnly: true });
      while (picture && picture.timestamp < gap.to)
        picture = await pictures.getNextKeyPacket(picture, { metadataOnly: true });
      found.push({ ...gap, back: picture?.timestamp ?? Number.POSITIVE_INFINITY });
    }
    return found;
  } finally {
    input.dispose();
  }
}
