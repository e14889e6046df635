import type { MediaItem } from "../../core/records";
import { openInput } from "../decode/input";
import type { SoundGap } from "../media/api";

/**
 * Finds the time `back` for each gap in a film's sound: the first keyframe after the gap. After a seek to an earlier
 * time, players begin to read the film before the gap. They skip the gap, so they play the sound after it too early.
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
