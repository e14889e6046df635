import type { MediaItem } from "../../core/records";
import { openInput } from "../decode/input";
import type { SoundGap } from "../media/api";

/**
 * Returns the gaps with the times from which on players can find the sound behind each gap. After a seek, they read a
 * film from the picture before that doesn't depend on others. If the gap lies in between, they don't notice it.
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
