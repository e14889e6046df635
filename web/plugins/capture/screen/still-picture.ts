/**
 * If the captured screen doesn't change for this many milliseconds, the recorder gets the last picture again. A film
 * without sound ends with the last picture that the recorder got, so it can be too short by this time.
 */
const STILL_MS = 200;

/**
 * Returns a copy of a captured frame that counts as captured now. `VideoFrame.clone` would keep the original capture
 * time, which recorders use. So the copy is made from the frame's pixels.
 */
async function copyOf(frame: VideoFrame): Promise<VideoFrame> {
  const { displayWidth, displayHeight } = frame;
  const { width: codedWidth, height: codedHeight } = frame.visibleRect!;
  // Some graphics cards don't tell the format of their frames. These can only be read as RGBA.
  const format = frame.format ?? "RGBA";
  const colorSpace = frame.format ? frame.colorSpace : undefined;
  const options = frame.format ? {} : { format };
  const pixels = new Uint8Array(frame.allocationSize(options));
  const layout = await frame.copyTo(pixels, options);
  const size = { codedWidth, codedHeight, displayWidth, displayHeight };
  return new VideoFrame(pixels, {
    ...size,
    format,
    layout,
    timestamp: Math.round(performance.now() * 1000),
    colorSpace,
  });
}

/**
 * The last picture of a captured tab, window or screen. It is passed on again while nothing changes, since browsers
 * deliver a picture only after a change. Without pictures, recorders write nothing, and the film ends too early.
 */
export class StillPicture {
  #frame: VideoFrame | null = null;
  #isCopy = false;
  #passedAt = 0;

  constructor(private readonly pass: (frame: VideoFrame) => void) {}

  /**
   * Begins a film with a frame that may have been captured long ago. Passes on a copy that counts as captured now,
   * because the film begins at the capture time of its first frame.
   */
  begin(frame: VideoFrame): void {
    this.#keep(frame, false);
    this.repeat();
  }

  /** Passes a new frame on to the recorder, and keeps it to pass it on again while no other frame arrives. */
  show(frame: VideoFrame): void {
    this.#keep(frame, false);
    this.#pass(frame);
  }

  repeatIfStill(): void {
    if (performance.now() - this.#passedAt >= STILL_MS) this.repeat();
  }

  repeat(): void {
    const frame = this.#frame;
    if (!frame) return;
    if (this.#isCopy) {
      this.#pass(frame);
      return;
    }
    this.#passedAt = performance.now();
    copyOf(frame)
      .then((copy) => {
        if (this.#frame !== frame) {
          copy.close();
          return;
        }
        this.#keep(copy, true);
        this.#pass(copy);
      })
      .catch((error) => console.warn("[Quay màn hình] khung hình:", error));
  }

  close(): void {
    this.#frame?.close();
    this.#frame = null;
  }

  #keep(frame: VideoFrame, isCopy: boolean): void {
    this.#frame?.close();
    this.#frame = frame;
    this.#isCopy = isCopy;
  }

  #pass(frame: VideoFrame): void {
    this.#passedAt = performance.now();
    this.pass(frame);
  }
}
