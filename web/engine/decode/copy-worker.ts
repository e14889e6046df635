export interface CopyOrder {
  id: number;
  frame: VideoFrame;
  /** Memory of an earlier picture. */
  buffer?: ArrayBuffer;
}

/** Without pixels where the browser can't convert them. */
export interface CopyAnswer {
  id: number;
  pixels: ArrayBuffer | null;
}

async function copy({ frame, buffer }: CopyOrder): Promise<ArrayBuffer | null> {
  const { width, height } = frame.visibleRect!;
  const size = width * height * 4;
  const pixels = buffer?.byteLength === size ? buffer : new ArrayBuffer(size);
  try {
    await frame.copyTo(pixels, { format: "RGBA" });
    return pixels;
  } catch {
    return null;
  } finally {
    frame.close();
  }
}

addEventListener("message", async ({ data }: MessageEvent<CopyOrder>) => {
  const pixels = await copy(data);
  postMessage({ id: data.id, pixels } satisfies CopyAnswer, { transfer: pixels ? [pixels] : [] });
});
