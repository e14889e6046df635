import type { EncodedPacketSink, VideoSampleSink } from "mediabunny";
import { noteStep } from "../../core/movement";

/** Maximum number of pictures that a decoder holds back. These pictures are lost when the decoder fails. */
const MAX_HELD_PICTURES = 16;

export const WITHOUT_DATA = { metadataOnly: true } as const;

/**
 * Converts microseconds to the seconds that mediabunny expects. The added microsecond keeps rounding from selecting
 * the previous picture.
 */
export const toSeconds = (time: number): number => (time + 1) / 1e6;

/** Returns the start times of the pictures after `time`, in microseconds. The list ends before the next keyframe. */
async function timesAfter(packets: EncodedPacketSink, time: number): Promise<number[]> {
  const times: number[] = [];
  let packet =
    (await packets.getKeyPacket(toSeconds(time), WITHOUT_DATA)) ??
    (await packets.getFirstKeyPacket(WITHOUT_DATA));
  // The file stores pictures in decoding order, in which later ones may come first.
  while (packet && times.length < 2 * MAX_HELD_PICTURES) {
    if (packet.microsecondTimestamp > time) times.push(packet.microsecondTimestamp);
    packet = await packets.getNextPacket(packet, WITHOUT_DATA);
    if (packet?.type === "key") break;
  }
  return times.sort((a, b) => a - b).slice(0, MAX_HELD_PICTURES);
}

async function canDecode(pictures: VideoSampleSink, times: readonly number[]): Promise<boolean> {
  let decoded = 0;
  try {
    for await (const picture of pictures.samplesAtTimestamps(times)) {
      if (picture) decoded++;
      picture?.close();
      noteStep();
    }
    return decoded === times.length;
  } catch {
    return false;
  }
}

/**
 * Finds the pictures after `time` that can be decoded before the next damaged picture. Decoding must stop there,
 * since a failing decoder loses the pictures that it hasn't delivered yet.
 *
 * Returns `times`, the start times of these pictures in seconds, and `complete`: true if the damaged picture comes
 * next, false if more readable pictures may follow.
 */
export async function readableAfter(pictures: VideoSampleSink, packets: EncodedPacketSink, time: number) {
  const times = (await timesAfter(packets, time)).map(toSeconds);
  let [good, bad] = [0, times.length + 1];
  while (bad - good > 1) {
    const middle = Math.floor((good + bad) / 2);
    if (await canDecode(pictures, times.slice(0, middle))) good = middle;
    else bad = middle;
  }
  return { times: times.slice(0, good), complete: good < times.length || !good };
}
