import type { MediaItem } from "../../core/records";
import { openInput } from "../decode/input";
import type { SoundGap } from "../media/api";

/**
 * Players skip gaps in a film's sound, and then play all later sound too early. Only a seek to a place behind the gap
 * corrects this. Adds the time of this place, the first keyframe after the gap, to each gap as `back`. After a seek to
 * an earlier time, players would begin to read the film before the gap.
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
