import {
  ADTS,
  BlobSource,
  EncodedAudioPacketSource,
  EncodedPacketSink,
  Input,
  type InputAudioTrack,
  MP3,
  MP4,
  OGG,
} from "mediabunny";
import type { CopyPlace, IndexedSound, SoundLength, SoundMark } from "./quick";
import { startCopy } from "./sound-copy";

export interface IndexingOrder {
  file: Blob;
  place: CopyPlace;
  /** If this is set, only the part that begins here is copied. */
  from?: SoundMark;
}

/**
 * Messages from the worker. `step` reports progress; `marks` are newly found places at which decoding can start.
 * `length` comes before the result if the length is known earlier. `sound` is the result, or null if this worker can't
 * read the file.
 */
export type IndexingAnswer =
  | { step: true; marks?: SoundMark[] }
  | { length: SoundLength }
  | { sound: IndexedSound | null }
  | { error: unknown };

const answer = (message: IndexingAnswer) => postMessage(message);

async function lengthOf(track: InputAudioTrack, packets: EncodedPacketSink): Promise<IndexedSound | null> {
  const first = await packets.getFirstPacket({ metadataOnly: true });
  const last = await packets.getPacket(Number.POSITIVE_INFINITY, { metadataOnly: true });
  if (!(first && last)) return null;
  // If the first packet has a negative time, the encoder has stored how much silence precedes the sound, and also the
  // exact length of the sound. The length in other files may only be a guess, so it isn't used.
  const storedLength = first.timestamp < 0 ? await track.getDurationFromMetadata() : null;
  return { end: last.timestamp + last.duration, noted: storedLength ?? 0 };
}

async function copyOf(track: InputAudioTrack, packets: EncodedPacketSink): Promise<Blob> {
  const codec = (await track.getCodec())!;
  const source = new EncodedAudioPacketSource(codec);
  const finish = await startCopy(source, () => answer({ step: true }));
  const decoderConfig = (await track.getDecoderConfig())!;
  // This is faster than `packets.packets()`, which prepares for readers that take packets slowly.
  let packet = await packets.getFirstPacket();
  while (packet) {
    // After a jump, browsers get no sound from the first Vorbis packet, and play all later packets too early by one
    // packet. To make up for this, each packet is written with the time at which the next packet begins.
    const timestamp = packet.timestamp + (codec === "vorbis" ? packet.duration : 0);
    await source.add(packet.clone({ timestamp }), { decoderConfig });
    packet = await packets.getNextPacket(packet);
  }
  return finish();
}

/** The reader of MP3 files can skip zeros in front of the sound if there are fewer than this. */
const MIN_PADDING_BYTES = 4096;
const MAX_PADDING_BYTES = 1024 * 1024;

/**
 * Sound files may begin with a tag, which contains the title and the like. Some programs leave many zeros after the
 * tag, or at the beginning of a file without a tag. Returns the part of the file after these zeros, or null if there
 * are none.
 */
async function behindPadding(file: Blob): Promise<Blob | null> {
  const bytes = new Uint8Array(await file.slice(0, MAX_PADDING_BYTES).arrayBuffer());
  const hasTag = bytes[0] === 0x49 && bytes[1] === 0x44 && bytes[2] === 0x33;
  let zeros = 0;
  for (const [i, byte] of bytes.entries()) {
    // Zeros may stand at the beginning of an MP3 file or behind its tag (title and the like). Zeros behind anything
    // else belong to a file of another format.
    if (byte && zeros >= MIN_PADDING_BYTES) return hasTag || zeros === i ? file.slice(i) : null;
    zeros = byte ? 0 : zeros + 1;
  }
  return null;
}

async function index(input: Input, copies: boolean): Promise<IndexedSound | null> {
  const track = (await input.canRead()) ? await input.getPrimaryAudioTrack() : null;
  if (!track) return null;
  const packets = new EncodedPacketSink(track);
  const sound = await lengthOf(track, packets);
  if (sound && copies) sound.copy = await copyOf(track, packets);
  return sound;
}

const opened = (file: Blob) => new Input({ source: new BlobSource(file), formats: [MP3, ADTS, OGG, MP4] });

async function indexThoroughly({ file, place }: IndexingOrder): Promise<IndexedSound | null> {
  let input = opened(file);
  try {
    const rest = (await input.canRead()) ? null : await behindPadding(file);
    if (rest) {
      input.dispose();
      input = opened(rest);
    }
    return await index(input, place !== "none");
  } finally {
    input.dispose();
  }
}

/** Reads files that `indexQuickly` doesn't understand. */
addEventListener("message", async ({ data }: MessageEvent<IndexingOrder>) => {
  try {
    answer({ sound: await indexThoroughly(data) });
  } catch (error) {
    answer({ error });
  }
});
