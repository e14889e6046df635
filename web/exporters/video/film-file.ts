import type { EncodedAudioPacketSource, EncodedVideoPacketSource, Output } from "mediabunny";
import type { EncoderConfig, SoundTrackWriter } from "./api";
import { GrowingFile } from "./growing-file";
import { SOUND_CODECS, soundCodecOf } from "./sound-codecs";

/**
 * Number of packets reserved in the file's index in addition to those of the sound itself, because encoders put some
 * packets before the sound.
 */
const LEAD_IN_PACKETS = 100;

/**
 * Time units per frame in the file. With only one unit per frame, seeking in browsers may jump to the next key frame
 * because of rounding.
 */
const UNITS_PER_FRAME = 1000;

/** Writes the MP4 file, with its index at the beginning. Every track starts at time 0. */
export class FilmFile {
  /** The first error that occurred while writing the file. */
  error: unknown = null;
  readonly sound: SoundTrackWriter | null;
  /** Number of pictures that were written to the film so far. */
  pictures = 0;
  #queue: Promise<void> = Promise.resolve();

  private constructor(
    private readonly bunny: typeof import("mediabunny"),
    private readonly output: Output,
    private readonly file: GrowingFile,
    private readonly video: EncodedVideoPacketSource,
    sounds: EncodedAudioPacketSource | null,
  ) {
    this.sound = sounds && this.#soundTrack(sounds);
  }

  static async open({ audio }: EncoderConfig, fps: number, frames: number): Promise<FilmFile> {
    const bunny = await import("mediabunny");
    const file = new GrowingFile();
    const output = new bunny.Output({
      format: new bunny.Mp4OutputFormat({ fastStart: "reserve" }),
      target: new bunny.StreamTarget(file.stream),
    });
    const video = new bunny.EncodedVideoPacketSource("avc");
    output.addVideoTrack(video, { frameRate: fps * UNITS_PER_FRAME, maximumPacketCount: frames });
    const sounds = audio && new bunny.EncodedAudioPacketSource(soundCodecOf(audio));
    if (sounds) {
      const samples = (frames / fps) * audio.sampleRate;
      const maximumPacketCount =
        Math.ceil(samples / SOUND_CODECS[soundCodecOf(audio)].leastSamples) + LEAD_IN_PACKETS;
      output.addAudioTrack(sounds, { maximumPacketCount });
    }
    await output.start();
    return new FilmFile(bunny, output, file, video, sounds);
  }

  addPicture(chunk: EncodedVideoChunk, meta?: EncodedVideoChunkMetadata): void {
    const packet = this.bunny.EncodedPacket.fromEncodedChunk(chunk);
    this.pictures++;
    this.#add(() => this.video.add(packet, meta));
  }

  async finish(): Promise<Blob> {
    await this.#queue;
    if (this.error) throw this.error;
    await this.output.finalize();
    return this.file.finish("video/mp4");
  }

  /** Stops writing an unfinished film and discards it. */
  cancel(): void {
    if (this.output.state === "started") this.output.cancel().catch(() => {});
  }

  #soundTrack(sounds: EncodedAudioPacketSource): SoundTrackWriter {
    let first: number | null = null;
    return {
      add: (data, { type, timestamp, duration }, meta) => {
        first ??= Math.max(0, timestamp);
        const seconds = [(timestamp - first) / 1e6, (duration ?? 0) / 1e6] as const;
        const packet = new this.bunny.EncodedPacket(data, type, ...seconds);
        this.#add(() => sounds.add(packet, meta));
      },
    };
  }

  /** Writes a packet after all earlier packets have been written, because their order must be kept. */
  #add(write: () => Promise<void>): void {
    this.#queue = this.#queue.then(write).catch((error) => {
      this.error ??= error;
    });
  }
}
