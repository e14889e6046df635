import type { EncodedPacketSink, VideoSample, VideoSampleSink } from "mediabunny";
import { noteStep } from "../../core/movement";
import { WITHOUT_DATA } from "./readable";

/**
 * Delivers the pictures of a film, beginning with the one that is shown at `time` seconds.
 *
 * Decoding begins at the keyframe before this time, which may be ten seconds earlier. A slow computer may need a minute
 * for the pictures in between. These aren't delivered, but `noteStep` reports each of them, so that the caller knows
 * that the work goes on.
 */
export async function* picturesFrom(
  pictures: VideoSampleSink,
  packets: EncodedPacketSink,
  time: number,
): AsyncGenerator<VideoSample, void> {
  const key = await packets.getKeyPacket(time, WITHOUT_DATA);
  /** Decoded pictures that the caller hasn't got yet. */
  const held: VideoSample[] = [];
  try {
    for await (const picture of pictures.samples(key?.timestamp)) {
      noteStep();
      if (picture.timestamp <= time) held.pop()?.close();
      held.push(picture);
      while (picture.timestamp >= time && held.length) yield held.shift()!;
    }
    if (held.length) yield held.shift()!;
  } finally {
    for (const picture of held) picture.close();
  }
}
