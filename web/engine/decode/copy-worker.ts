import type { Pixels } from "./pixels";

export interface CopyOrder {
  id: number;
  frame: VideoFrame;
  /** How often the size of the picture may be halved. */
  halvings: number;
  /** Memory for the pixels, large enough for the picture in full size and a reduced version. */
  buffer: ArrayBuffer;
}

/**
 * Answer of the worker to the `CopyOrder` with the same `id`. `pixels`: the copied picture; null if the browser can't
 * convert the frame.
 */
export interface CopyAnswer {
  id: number;
  pixels: Pixels | null;
}

/** Selects every second byte of a pixel, which leaves room to add up two colour channels at once. */
const EVEN_BYTES = 0xff00ff;

/**
 * Scales a picture to half its size by averaging each 2 × 2 pixels. The averages are rounded down, as browsers do.
 * Two colour channels are computed at once. `to` may be the same memory as `from`.
 */
function halve(from: Uint32Array, width: number, height: number, to: Uint32Array): void {
  let written = 0;
  for (let y = 0; y < height; y += 2) {
    const end = (y + 1) * width;
    for (let i = y * width; i < end; i += 2) {
      const a = from[i]!;
      const b = from[i + 1]!;
      const c = from[i + width]!;
      const d = from[i + width + 1]!;
      const even = (a & EVEN_BYTES) + (b & EVEN_BYTES) + (c & EVEN_BYTES) + (d & EVEN_BYTES);
      const odd =
        ((a >>> 8) & EVEN_BYTES) +
        ((b >>> 8) & EVEN_BYTES) +
        ((c >>> 8) & EVEN_BYTES) +
        ((d >>> 8) & EVEN_BYTES);
      to[written++] = ((even >>> 2) & EVEN_BYTES) | (((odd >>> 2) & EVEN_BYTES) << 8);
    }
  }
}

/**
 * Halves the picture's size up to `halvings` times, as long as both sides are even. Returns how often it was halved.
 */
function halvePicture(data: ArrayBuffer, width: number, height: number, halvings: number): number {
  const small = new Uint32Array(data, width * height * 4, (width * height) >> 2);
  let from = new Uint32Array(data, 0, width * height);
  let [w, h, done] = [width, height, 0];
  while (done < halvings && w % 2 === 0 && h % 2 === 0) {
    halve(from, w, h, small);
    [from, w, h, done] = [small, w / 2, h / 2, done + 1];
  }
  return done;
}

async function copy({ frame, halvings, buffer }: CopyOrder): Promise<Pixels | null> {
  const { width, height } = frame.visibleRect!;
  try {
    await frame.copyTo(buffer, { format: "RGBA" });
    return { data: buffer, width, height, halved: halvePicture(buffer, width, height, halvings) };
  } catch {
    return null;
  } finally {
    frame.close();
  }
}

addEventListener("message", async ({ data }: MessageEvent<CopyOrder>) => {
  const pixels = await copy(data);
  postMessage({ id: data.id, pixels } satisfies CopyAnswer, { transfer: pixels ? [pixels.data] : [] });
});
