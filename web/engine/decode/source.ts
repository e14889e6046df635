import type { EncodedPacketSink, Input, InputVideoTrack, VideoSample, VideoSampleSink } from "mediabunny";
import { type LimitError, limited } from "../time-limit";
import type { FrameSource } from "./api";
import { picturesFrom } from "./pictures-from";
import { readableAfter, toSeconds, WITHOUT_DATA } from "./readable";
import { turnOf } from "./turn";

/** The decoder has failed if the program makes no progress for this many milliseconds. */
const FRAME_TIMEOUT_MS = 10_000;
/**
 * Microseconds added to each requested time. Files round the start times of their frames, so a request right before a
 * frame means this frame.
 */
const NUDGE_MICROSECONDS = 200;
/**
 * If the requested time is at most this many microseconds before the current frame, the current frame is returned.
 * For an earlier time, decoding restarts at a keyframe.
 */
const EARLY_TOLERANCE_MICROSECONDS = 500;
/**
 * If the requested time is less than this many microseconds after the last decoded frame, decoding simply continues.
 * For a later time, decoding restarts at a keyframe if there is one in between.
 */
const JUMP_MICROSECONDS = 500_000;
/**
 * A decoder that has failed more often than this without delivering any picture isn't tried again. If it has
 * delivered pictures before, it continues after the damaged part of the film, however long this part is.
 */
const MAX_FAILURES = 4;

/** Decodes one film from front to back, and restarts at a keyframe only when necessary. */
export class Source implements FrameSource {
  _lastUs?: number;
  _resets = 0;
  damaged = false;
  /**
   * Delivers the decoded pictures one after another, beginning with the one shown at the time `#startTime` (in
   * microseconds). The field is null when no more pictures can be read.
   */
  #upcoming: AsyncGenerator<VideoSample | null, void> | null = null;
  #startTime: number;
  /**
   * In damaged films, `#upcoming` may end before the film does. This function then continues with the next pictures
   * that can be decoded. Null in all other cases.
   */
  #afterUpcoming: (() => Promise<void>) | null = null;
  /** The frame that `frameAt` returns. It is closed when a later frame is requested. */
  #shown: VideoFrame | null = null;
  /** The frame after `#shown`. `frameAt` returns `#shown` until the start time of this frame. */
  #next: VideoFrame | null = null;
  #closed = false;
  #hasDecoded = false;
  /** How often decoding has failed since the last decoded picture. */
  #failures = 0;

  private constructor(
    private readonly input: Input,
    private readonly pictures: VideoSampleSink,
    private readonly packets: EncodedPacketSink,
    /** Start of the first picture, in microseconds. */
    private readonly begin: number,
    readonly info: FrameSource["info"],
  ) {
    this.#startTime = begin;
    this.#decodeFrom(begin);
  }

  static async open(
    input: Input,
    track: InputVideoTrack,
    codec: string,
    usesHardware: boolean,
  ): Promise<Source> {
    const { EncodedPacketSink, VideoSampleSink } = await import("mediabunny");
    const hardwareAcceleration = usesHardware ? "prefer-hardware" : "no-preference";
    const turn = await turnOf(track);
    return new Source(
      input,
      new VideoSampleSink(track, { hardwareAcceleration }),
      new EncodedPacketSink(track),
      Math.round((await track.getFirstTimestamp()) * 1e6),
      { codec, hw: usesHardware, turn },
    );
  }

  async frameAt(fileTime: number): Promise<VideoFrame | null> {
    try {
      return await limited(this.#frameAt(fileTime), FRAME_TIMEOUT_MS, "lấy khung video quá giờ");
    } catch (error) {
      if ((error as LimitError).timeout) this.close();
      throw error;
    }
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#dropFrames();
    this.#upcoming?.return();
    this.input.dispose();
  }

  /** The time up to which pictures are decoded, in microseconds. */
  get #decodedUntil(): number {
    return Math.max(this.#startTime, (this.#next ?? this.#shown)?.timestamp ?? this.#startTime);
  }

  async #frameAt(fileTime: number): Promise<VideoFrame | null> {
    const requestedTime = Math.max(Math.round(fileTime * 1e6) + NUDGE_MICROSECONDS, this.begin);
    this._lastUs = requestedTime;
    this.#throwIfClosed();
    if (await this.#mustJump(requestedTime)) {
      this._resets++;
      this.#dropFrames();
      this.#decodeFrom(requestedTime);
    }
    while (!this.#next || this.#next.timestamp <= requestedTime) {
      if (this.#next) {
        this.#shown?.close();
        this.#shown = this.#next;
      }
      this.#next = await this.#nextFrame();
      if (!this.#next) break;
    }
    // After the film's end, its last picture is shown. `_lastUs` is then set to a time right after the start of this
    // picture. Another clip that needs the same picture can then use this decoder without a restart.
    if (!this.#next && this.#shown) this._lastUs = Math.min(requestedTime, this.#shown.timestamp + 1);
    return this.#shown ?? this.#next;
  }

  async #mustJump(requestedTime: number): Promise<boolean> {
    const position = this.#shown?.timestamp ?? this.#startTime;
    if (requestedTime < position - EARLY_TOLERANCE_MICROSECONDS) return true;
    if (requestedTime < this.#decodedUntil + JUMP_MICROSECONDS || !this.#upcoming) return false;
    const key = await this.packets.getKeyPacket(toSeconds(requestedTime), WITHOUT_DATA);
    return key !== null && key.microsecondTimestamp > this.#decodedUntil;
  }

  #decodeFrom(time: number): void {
    this.#upcoming?.return();
    this.#afterUpcoming = null;
    this.#startTime = time;
    this.#upcoming = picturesFrom(this.pictures, this.packets, toSeconds(time));
  }

  /** Returns the next picture; null after the last one. */
  async #nextFrame(): Promise<VideoFrame | null> {
    while (this.#upcoming) {
      try {
        const { value } = await this.#upcoming.next();
        if (this.#closed) value?.close();
        this.#throwIfClosed();
        if (value) {
          this.#hasDecoded = true;
          this.#failures = 0;
          const frame = value.toVideoFrame();
          value.close();
          return frame;
        }
        if (this.#afterUpcoming) {
          await this.#afterUpcoming();
          continue;
        }
        // Some decoders accept all data but never deliver a picture, and report no error either. Throw an error, so
        // that the caller shows the video with a media element instead.
        if (!this.#shown) throw new Error("bộ giải mã không trả hình");
        this.#upcoming = null;
      } catch (error) {
        this.#throwIfClosed();
        await this.#continueAfter(error);
      }
    }
    return null;
  }

  async #continueAfter(error: unknown): Promise<void> {
    const isClosedByBrowser = (error as Error).name === "QuotaExceededError";
    if (++this.#failures > MAX_FAILURES && (isClosedByBrowser || !this.#hasDecoded)) throw error;
    // Browsers close idle decoders of hidden pages. A new decoder then continues after the last decoded picture.
    if (isClosedByBrowser) return this.#decodeFrom(this.#decodedUntil);
    const lastDecoded = (this.#next ?? this.#shown)?.timestamp ?? Number.NEGATIVE_INFINITY;
    // If no picture was decoded since the last seek, the seek may have led into a damaged part of the film. Decoding
    // then starts again at the keyframe before this part, to show the last readable picture.
    const previousKeyframe = this.#shown
      ? null
      : await this.packets.getKeyPacket(toSeconds(this.#decodedUntil), WITHOUT_DATA);
    if (previousKeyframe && previousKeyframe.microsecondTimestamp < this.#startTime) {
      this.damaged = true;
      return this.#decodeFrom(previousKeyframe.microsecondTimestamp);
    }
    const readable = readableAfter(this.pictures, this.packets, Math.max(lastDecoded, this.#startTime - 1));
    const { times: readableTimes, complete: damageFollows } = await readable;
    this.#throwIfClosed();
    // Even the first picture of the film couldn't be decoded, so the decoder is at fault and not the film.
    if (!readableTimes.length && !this.#shown && !this.damaged && this.#startTime === this.begin) throw error;
    this.damaged = true;
    if (!readableTimes.length) return this.#skipDamage();
    this.#upcoming = this.pictures.samplesAtTimestamps(readableTimes);
    this.#afterUpcoming = damageFollows
      ? () => this.#skipDamage()
      : async () => this.#decodeFrom(this.#decodedUntil);
  }

  async #skipDamage(): Promise<void> {
    const broken = await this.packets.getPacket(toSeconds(this.#decodedUntil), WITHOUT_DATA);
    const key = broken && (await this.packets.getNextKeyPacket(broken, WITHOUT_DATA));
    if (key) this.#decodeFrom(key.microsecondTimestamp);
    else this.#upcoming = null;
  }

  #throwIfClosed(): void {
    if (this.#closed) throw new Error("bộ giải mã đã đóng");
  }

  #dropFrames(): void {
    this.#shown?.close();
    this.#next?.close();
    this.#shown = this.#next = null;
  }
}
