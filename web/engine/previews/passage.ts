import { ALL_FORMATS, BlobSource, type EncodedPacket, EncodedPacketSink, Input } from "mediabunny";
import type { Turn } from "../decode/api";
import { decoderConfig } from "../decode/config";
import { turnOf } from "../decode/turn";

/**
 * Maximum number of packets that wait in the decoder: enough to keep it busy, few enough to respond quickly to a new
 * request.
 */
const MAX_QUEUED_PACKETS = 2;
const WITHOUT_DATA = { metadataOnly: true };

export const secondsOf = (microseconds: number): number => microseconds / 1e6;

/**
 * Decodes preview pictures of one film, in any order. To reach the requested picture, it either continues after the
 * picture that it decoded last, or starts at a keyframe if that is nearer.
 */
export class PreviewDecoder {
  /** The packet to decode next; null after the last one. */
  #next: EncodedPacket | null = null;
  /** Start of the picture that was decoded last, in microseconds. */
  #lastPictureStart = Number.POSITIVE_INFINITY;
  readonly #frames: VideoFrame[] = [];
  #wake = () => {};
  /**
   * Whether the decoder is configured to deliver one keyframe as fast as possible, rather than many pictures in a
   * row.
   */
  #decodesSingleFrames = false;
  #failed: DOMException | null = null;
  #decoder: VideoDecoder;

  private constructor(
    private readonly input: Input,
    private readonly packets: EncodedPacketSink,
    private readonly config: VideoDecoderConfig,
    readonly turn: Turn,
  ) {
    this.#decoder = new VideoDecoder({
      output: (frame) => {
        this.#frames.push(frame);
        this.#wake();
      },
      error: (error) => {
        this.#failed = error;
        this.#wake();
      },
    });
    this.#decoder.addEventListener("dequeue", () => this.#wake());
  }

  static async open(file: Blob, hasCard: boolean): Promise<PreviewDecoder> {
    const input = new Input({ source: new BlobSource(file), formats: ALL_FORMATS });
    try {
      const track = await input.getPrimaryVideoTrack();
      const config = track && (await decoderConfig(track, hasCard));
      // The decoder delivers the colours of a transparent film without their transparency.
      const isReadable = config && !(await track.canBeTransparent()) && (await track.canDecode());
      if (!isReadable) throw new Error("no decoder");
      return new PreviewDecoder(input, new EncodedPacketSink(track), config, await turnOf(track));
    } catch (error) {
      input.dispose();
      throw error;
    }
  }

  /** Returns the packet of the picture shown at a time in seconds. */
  async packetAt(time: number): Promise<EncodedPacket> {
    const wanted =
      (await this.packets.getPacket(time, WITHOUT_DATA)) ?? (await this.packets.getFirstPacket(WITHOUT_DATA));
    if (!wanted) throw new Error("no picture");
    return wanted;
  }

  async keyframeBefore(wanted: EncodedPacket): Promise<EncodedPacket> {
    const key = await this.packets.getKeyPacket(wanted.timestamp, WITHOUT_DATA);
    if (!key) throw new Error("no key frame");
    return key;
  }

  /**
   * Decodes one picture: the one after the picture decoded last, or a keyframe if that is nearer to the picture
   * `wanted`. Call this repeatedly until `wanted` is reached.
   *
   * Returns null at the end of the film. The caller must close the picture.
   */
  async decodeTowards(wanted: EncodedPacket): Promise<VideoFrame | null> {
    const key = await this.keyframeBefore(wanted);
    const { microsecondTimestamp: begin } = key;
    const canContinue =
      wanted.microsecondTimestamp > this.#lastPictureStart && begin <= this.#lastPictureStart;
    const frame = await (canContinue ? this.#nextFrame() : this.#decodeKeyframe(key));
    if (frame) this.#lastPictureStart = frame.timestamp;
    return frame;
  }

  close(): void {
    for (const frame of this.#frames.splice(0)) frame.close();
    if (this.#decoder.state !== "closed") this.#decoder.close();
    this.input.dispose();
  }

  /**
   * Decodes a single keyframe.
   *
   * Decoders hold pictures back until more packets follow. With `optimizeForLatency`, a decoder returns the keyframe
   * sooner. The same keyframe is decoded again if decoding continues from there.
   */
  async #decodeKeyframe(keyframe: EncodedPacket): Promise<VideoFrame | null> {
    this.#configure(true);
    const key = await this.packets.getKeyPacket(keyframe.timestamp);
    this.#next = key;
    if (!key) return null;
    this.#decoder.decode(key.toEncodedVideoChunk());
    await this.#decoder.flush();
    return this.#frames.shift() ?? this.#nextFrame();
  }

  #configure(isSingle: boolean): void {
    for (const frame of this.#frames.splice(0)) frame.close();
    // A decoder that is configured to decode single keyframes can decode another one at once. It needs no reset,
    // because `#decodeKeyframe` calls `flush` after each keyframe.
    if (this.#decodesSingleFrames && isSingle) return;
    this.#decoder.reset();
    this.#decoder.configure({ ...this.config, optimizeForLatency: isSingle });
    this.#decodesSingleFrames = isSingle;
  }

  async #nextFrame(): Promise<VideoFrame | null> {
    if (this.#decodesSingleFrames) this.#configure(false);
    while (!this.#frames.length) {
      if (this.#failed) throw this.#failed;
      const woken = new Promise<void>((resolve) => {
        this.#wake = resolve;
      });
      if (!this.#next) {
        await this.#decoder.flush();
        return this.#frames.shift() ?? null;
      }
      if (this.#decoder.decodeQueueSize < MAX_QUEUED_PACKETS) {
        const packet = this.#next;
        this.#decoder.decode(packet.toEncodedVideoChunk());
        this.#next = await this.packets.getNextPacket(packet);
      } else await woken;
    }
    return this.#frames.shift()!;
  }
}
