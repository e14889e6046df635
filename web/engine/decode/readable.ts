import type { EncodedPacketSink, VideoSampleSink } from "mediabunny";

/** Decoders have taken fewer pictures than this when they fail at a damaged one. */
const AHEAD = 16;

export const PLACES = { metadataOnly: true } as const;

/** A time in microseconds for the package, which would find the picture before it when rounding took a bit away. */
export const seconds = (time: number): number => (time + 1) / 1e6;

/** When the next pictures behind a time begin, up to the next key frame or as many as a decoder may have taken. */
async function timesBehind(packets: EncodedPacketSink, time: number): Promise<number[]> {
  const times: number[] = [];
  let packet =
    (await packets.getKeyPacket(seconds(time), PLACES)) ?? (await packets.getFirstKeyPacket(PLACES));
  // The file has them in the order of decoding, in which later ones may come first.
  while (packet && times.length < 2 * AHEAD) {
    if (packet.microsecondTimestamp > time) times.push(packet.microsecondTimestamp);
    packet = await packets.getNextPacket(packet, PLACES);
    if (packet?.type === "key") break;
  }
  return times.sort((a, b) => a - b).slice(0, AHEAD);
}

async function canDecode(pictures: VideoSampleSink, times: readonly number[]): Promise<boolean> {
  try {
    for await (const picture of pictures.samplesAtTimestamps(times)) picture?.close();
    return true;
  } catch {
    return false;
  }
}

/**
 * The times of the pictures between a time and the damaged one, and whether that one comes right behind them. A decoder
 * that fails takes along what it has not given yet, so it has to be told where to stop.
 */
export async function readableBehind(pictures: VideoSampleSink, packets: EncodedPacketSink, time: number) {
  const times = (await timesBehind(packets, time)).map(seconds);
  let [good, bad] = [0, times.length + 1];
  while (bad - good > 1) {
    const middle = Math.floor((good + bad) / 2);
    if (await canDecode(pictures, times.slice(0, middle))) good = middle;
    else bad = middle;
  }
  return { times: times.slice(0, good), complete: good < times.length || !good };
}
