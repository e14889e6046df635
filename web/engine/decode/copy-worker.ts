import type { Pixels } from "./pixels";

export interface CopyOrder {
  id: number;
  frame: VideoFrame;
  /** How often the picture may be halved. */
  halvings: number;
  /** Memory with room for both forms. */
  buffer: ArrayBuffer;
}

/** Without pixels where the browser can't convert them. */
export interface CopyAnswer {
  id: number;
  pixels: Pixels | null;
}

const EVEN = 0xff00ff;

/**
 * The average of each 2 × 2 pixels, rounded down as browsers do when they shrink pictures; two colours at a time. The
 * result may lie where the picture lay.
 */
function halve(from: Uint32Array, width: number, height: number, to: Uint32Array): void {
  let place = 0;
  for (let y = 0; y < height; y += 2) {
    const end = (y + 1) * width;
    for (let i = y * width; i < end; i += 2) {
      const a = from[i]!;
      const b = from[i + 1]!;
      const c = from[i + width]!;
      const d = from[i + width + 1]!;
      const even = (a & EVEN) + (b & EVEN) + (c & EVEN) + (d & EVEN);
      const odd = ((a >>> 8) & EVEN) + ((b >>> 8) & EVEN) + ((c >>> 8) & EVEN) + ((d >>> 8) & EVEN);
      to[place++] = ((even >>> 2) & EVEN) | (((odd >>> 2) & EVEN) << 8);
    }
  }
}

/** Halves as often as whole pixels allow, and tells how often that was. */
function halved(data: ArrayBuffer, width: number, height: number, halvings: number): number {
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
    return { data: buffer, width, height, halved: halved(buffer, width, height, halvings) };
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
