import { ALL_FORMATS, BlobSource, type EncodedPacket, EncodedPacketSink, Input } from "mediabunny";
import type { Turn } from "../decode/api";
import { decoderConfig } from "../decode/config";
import { turnOf } from "../decode/turn";

/** Packets that wait in the decoder: enough to keep it busy, few enough to turn back quickly. */
const QUEUED = 2;
const HEAD = { metadataOnly: true };

export const secondsOf = (microseconds: number): number => microseconds / 1e6;

/** Goes through one film to the places that are asked for, by the shortest way. */
export class Passage {
  /** What comes next into the decoder; null behind the last picture. */
  #next: EncodedPacket | null = null;
  /** When the picture begins that came last, in microseconds. */
  #reached = Number.POSITIVE_INFINITY;
  readonly #out: VideoFrame[] = [];
  #wake = () => {};
  /** The decoder is for single pictures. */
  #alone = false;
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
        this.#out.push(frame);
        this.#wake();
      },
      error: (error) => {
        this.#failed = error;
        this.#wake();
      },
    });
    this.#decoder.addEventListener("dequeue", () => this.#wake());
  }

  static async open(file: Blob): Promise<Passage> {
    const input = new Input({ source: new BlobSource(file), formats: ALL_FORMATS });
    try {
      const track = await input.getPrimaryVideoTrack();
      const config = track && (await decoderConfig(track));
      if (!config || !(await track.canDecode())) throw new Error("no decoder");
      return new Passage(input, new EncodedPacketSink(track), config, await turnOf(track));
    } catch (error) {
      input.dispose();
      throw error;
    }
  }

  /** The picture of a time. */
  async at(time: number): Promise<EncodedPacket> {
    const wanted = (await this.packets.getPacket(time, HEAD)) ?? (await this.packets.getFirstPacket(HEAD));
    if (!wanted) throw new Error("no picture");
    return wanted;
  }

  async keyOf(wanted: EncodedPacket): Promise<EncodedPacket> {
    const key = await this.packets.getKeyPacket(wanted.timestamp, HEAD);
    if (!key) throw new Error("no key frame");
    return key;
  }

  /** The next picture on the way, to keep and close; null behind the last one. */
  async towards(wanted: EncodedPacket): Promise<VideoFrame | null> {
    const key = await this.keyOf(wanted);
    const { microsecondTimestamp: begin } = key;
    const goesOn = wanted.microsecondTimestamp > this.#reached && begin <= this.#reached;
    const frame = await (goesOn ? this.#coming() : this.#jump(key));
    if (frame) this.#reached = frame.timestamp;
    return frame;
  }

  close(): void {
    for (const frame of this.#out.splice(0)) frame.close();
    if (this.#decoder.state !== "closed") this.#decoder.close();
    this.input.dispose();
  }

  /**
   * Decoders hold some pictures back until more follow, as they work on several at once. A key frame alone comes sooner
   * from one that doesn't, and comes again when going on from there.
   */
  async #jump(place: EncodedPacket): Promise<VideoFrame | null> {
    this.#prepare(true);
    const key = await this.packets.getKeyPacket(place.timestamp);
    this.#next = key;
    if (!key) return null;
    this.#decoder.decode(key.toEncodedVideoChunk());
    await this.#decoder.flush();
    return this.#out.shift() ?? this.#coming();
  }

  #prepare(alone: boolean): void {
    for (const frame of this.#out.splice(0)) frame.close();
    // One that has given all its pictures can begin anywhere.
    if (this.#alone && alone) return;
    this.#decoder.reset();
    this.#decoder.configure({ ...this.config, optimizeForLatency: alone });
    this.#alone = alone;
  }

  async #coming(): Promise<VideoFrame | null> {
    if (this.#alone) this.#prepare(false);
    while (!this.#out.length) {
      if (this.#failed) throw this.#failed;
      const woken = new Promise<void>((resolve) => {
        this.#wake = resolve;
      });
      if (!this.#next) {
        await this.#decoder.flush();
        return this.#out.shift() ?? null;
      }
      if (this.#decoder.decodeQueueSize < QUEUED) {
        const packet = this.#next;
        this.#decoder.decode(packet.toEncodedVideoChunk());
        this.#next = await this.packets.getNextPacket(packet);
      } else await woken;
    }
    return this.#out.shift()!;
  }
}
