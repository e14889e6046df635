import {
  ALL_FORMATS,
  type AudioCodec,
  AudioSample,
  AudioSampleSource,
  BlobSource,
  EncodedAudioPacketSource,
  EncodedPacket,
  EncodedPacketSink,
  Input,
  type InputAudioTrack,
  IsobmffInputFormat,
} from "mediabunny";
import { PacketTimes } from "../decode/packet-times";
import { endOf, type SoundPart, soundParts } from "../decode/sound-parts";
import { playedSoundTrack } from "../decode/sound-track";
import { forTwoLoudspeakers } from "../stereo";
import { type Filling, fillingFor, type SoundPacket } from "./silence";
import { startCopy } from "./sound-copy";
import type { IndexingAnswer } from "./worker";

export interface FillingOrder {
  file: Blob;
  /** Whether the sound is known to have gaps. If not, the sound is searched, and only copied if it has gaps. */
  hasKnownGaps: boolean;
}

/** Bit rate of sounds that must be encoded again, because no packets with silence can be made in their own format. */
const BITS_PER_SECOND = 160_000;
/** Silence is encoded in parts of this many seconds. */
const SILENT_PART_SECONDS = 1;

const answer = (message: IndexingAnswer) => postMessage(message);
const report = () => answer({ step: true });

/** Copies the packets of a sound, and fills the gaps between them with silent ones. */
async function fillPackets(
  track: InputAudioTrack,
  config: AudioDecoderConfig,
  filling: Filling,
): Promise<Blob> {
  const source = new EncodedAudioPacketSource((await track.getCodec()) as AudioCodec);
  const finish = await startCopy(source, report);
  const { silent, secondsOf } = filling;
  const times = new PacketTimes();
  let end = 0;
  /**
   * Whether the next packet gets the time that the original file gives it. Otherwise it directly follows the previous
   * packet.
   */
  let keepsOwnTime = true;
  const add = async ({ data, seconds }: SoundPacket) => {
    await source.add(new EncodedPacket(data, "key", end, seconds), { decoderConfig: config });
    end += seconds;
  };
  const packets = new EncodedPacketSink(track);
  for (let packet = await packets.getFirstPacket(); packet; packet = await packets.getNextPacket(packet)) {
    // How many seconds after the end of the copy this packet begins in the original file. Negative if the copy already
    // reaches beyond the beginning of the packet.
    const secondsAfterCopy = packet.timestamp - end;
    keepsOwnTime ||= !times.follows(secondsAfterCopy);
    if (keepsOwnTime) {
      // Leave out packets from before the start of the file, and packets whose time the copy already contains.
      if (secondsAfterCopy < -silent.seconds / 2) continue;
      for (let missing = Math.round(secondsAfterCopy / silent.seconds); missing > 0; missing--)
        await add(silent);
      keepsOwnTime = false;
    }
    await add({ data: packet.data as Uint8Array<ArrayBuffer>, seconds: secondsOf(packet.data) });
  }
  return finish();
}

/** Encodes a sound anew, with silence in its gaps. */
async function encodeFilled(track: InputAudioTrack): Promise<Blob> {
  const source = new AudioSampleSource({ codec: "opus", bitrate: BITS_PER_SECOND });
  const finish = await startCopy(source, report);
  let end = 0;
  const add = async ({ rate, channels }: Omit<SoundPart, "t">) => {
    const length = channels[0]!.length;
    const data = new Float32Array(length * channels.length);
    for (const [i, samples] of channels.entries()) data.set(samples, i * length);
    const format = { format: "f32-planar", numberOfChannels: channels.length, sampleRate: rate } as const;
    const sample = new AudioSample({ ...format, data, timestamp: end });
    await source.add(sample);
    sample.close();
    end += length / rate;
  };
  for await (const part of soundParts(track)) {
    const { t, rate } = part;
    // The encoders of browsers only accept two channels. `end` is the time at which the copy ends so far: silence fills
    // the gap before this part, and samples that the copy already contains are left out.
    const channels = forTwoLoudspeakers(part.channels);
    while (t - end > 0.5 / rate) {
      const samples = Math.round(Math.min(SILENT_PART_SECONDS, t - end) * rate);
      await add({ rate, channels: channels.map(() => new Float32Array(samples)) });
    }
    const copied = Math.round((end - t) * rate);
    if (endOf(part) > end) await add({ rate, channels: channels.map((samples) => samples.subarray(copied)) });
  }
  return finish();
}

/**
 * Looks for gaps in a sound without decoding it. Only the times of the packets are read, as all packets of a sound are
 * usually equally long.
 */
async function hasGaps(track: InputAudioTrack, { secondsOf }: Filling): Promise<boolean> {
  const packets = new EncodedPacketSink(track);
  const options = { metadataOnly: true };
  const times = new PacketTimes();
  const first = await packets.getFirstPacket();
  if (!first) return false;
  const seconds = secondsOf(first.data);
  let end = first.timestamp;
  for (let packet: EncodedPacket | null = first; packet; end += seconds) {
    if (!times.follows(packet.timestamp - end)) return true;
    packet = await packets.getNextPacket(packet, options);
  }
  return false;
}

/**
 * MP4 files have lists of their packets. Files of other formats must be read completely to look for gaps, which would
 * slow down everything else if they have more bytes than this.
 */
const MAX_SEARCHED_BYTES = 128 * 1024 * 1024;

const isSearchedFast = async (input: Input): Promise<boolean> =>
  (await input.getFormat()) instanceof IsobmffInputFormat ||
  (await input.source.getSize()) < MAX_SEARCHED_BYTES;

async function gaplessCopy(input: Input, hasKnownGaps: boolean): Promise<Blob | null> {
  const track = await playedSoundTrack(input);
  const config = await track?.getDecoderConfig();
  if (!(track && config)) return null;
  const filling = fillingFor(await track.getCodec(), config);
  if (!(hasKnownGaps || (filling && (await isSearchedFast(input)) && (await hasGaps(track, filling)))))
    return null;
  return filling ? fillPackets(track, config, filling) : encodeFilled(track);
}

/**
 * Copies the sound of a file and fills its gaps with silence. Media elements would leave out the gaps and play what
 * follows too early.
 */
addEventListener("message", async ({ data }: MessageEvent<FillingOrder>) => {
  const input = new Input({ source: new BlobSource(data.file), formats: ALL_FORMATS });
  try {
    const copy = await gaplessCopy(input, data.hasKnownGaps);
    answer({ sound: copy && { copy, end: 0, noted: 0 } });
  } catch (error) {
    answer({ error });
  } finally {
    input.dispose();
  }
});
