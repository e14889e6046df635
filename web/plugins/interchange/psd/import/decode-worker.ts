import { initializeCanvas, type Layer as Node, type Psd } from "ag-psd";
import { compositeOf, pixelsOf } from "./pixels";

/** A layer, or the whole document. */
export type DecodeOrder = { layer: Node } | { document: Psd };

export interface Decoded {
  file: Blob;
  width: number;
  height: number;
  /** Small, for lists. */
  preview: ImageBitmap;
}

/** Null for what has no pixels after all. */
export type DecodeAnswer = { decoded: Decoded | null } | { error: unknown };

/** The longer side of the preview. */
const PREVIEW = 240;

initializeCanvas((width, height) => {
  const canvas = new OffscreenCanvas(width, height);
  // Whoever asks for the pen afterwards gets this one, which is quick at taking pixels and giving them back.
  canvas.getContext("2d", { willReadFrequently: true });
  return canvas as unknown as HTMLCanvasElement;
});

async function decode(order: DecodeOrder): Promise<Decoded | null> {
  const picture = "layer" in order ? pixelsOf(order.layer) : compositeOf(order.document);
  if (!picture) return null;
  const { width, height } = picture;
  const scale = Math.min(1, PREVIEW / Math.max(width, height));
  const preview = await createImageBitmap(picture, {
    resizeWidth: Math.max(1, Math.round(width * scale)),
    resizeHeight: Math.max(1, Math.round(height * scale)),
    resizeQuality: "medium",
  });
  const file = await (picture as unknown as OffscreenCanvas).convertToBlob({ type: "image/png" });
  return { file, width, height, preview };
}

addEventListener("message", async ({ data }: MessageEvent<DecodeOrder>) => {
  const answer: DecodeAnswer = await decode(data).then(
    (decoded) => ({ decoded }),
    (error: unknown) => ({ error }),
  );
  postMessage(answer);
});
