import { initializeCanvas, type Psd, type RGB } from "ag-psd";
import { requireMemory } from "../../../../core/bitmap";
import type { Box } from "../../../../core/box";
import { paintedRegion } from "../../../../core/painted-region";
import { compositeOf, pixelsOf } from "./pixels";
import { withProfile } from "./profile";
import type { MaskedLayer } from "./read";

/** What the worker decodes: the pixels of one PSD layer, or the picture of the whole PSD document. */
export type DecodeRequest = ({ layer: MaskedLayer; palette?: RGB[] } | { document: Psd }) & {
  profile?: Uint8Array;
};

export interface Decoded {
  file: Blob;
  width: number;
  height: number;
  /** Bounding box of the painted pixels; null if the picture is empty. */
  painted: Box | null;
  /** Thumbnail for lists. */
  preview: ImageBitmap;
}

/** The worker's answer. `decoded` is null if the layer has no pixels. */
export type DecodeAnswer = { decoded: Decoded | null } | { error: unknown };

/** Length in pixels of the longer side of a layer's thumbnail. */
const PREVIEW_SIDE_PX = 240;

initializeCanvas((width, height) => {
  const canvas = new OffscreenCanvas(width, height);
  // The first `getContext` decides the canvas type. `willReadFrequently` makes reading and writing pixels fast.
  canvas.getContext("2d", { willReadFrequently: true });
  return canvas as unknown as HTMLCanvasElement;
});

async function decode(request: DecodeRequest): Promise<Decoded | null> {
  const picture =
    "layer" in request ? pixelsOf(request.layer, request.palette) : compositeOf(request.document);
  if (!picture) return null;
  requireMemory(picture.getContext("2d")!);
  const { width, height } = picture;
  const painted = paintedRegion((pen) => pen.drawImage(picture, 0, 0), width, height)?.painted ?? null;
  const scale = Math.min(1, PREVIEW_SIDE_PX / Math.max(width, height));
  const png = await (picture as unknown as OffscreenCanvas).convertToBlob({ type: "image/png" });
  const file = request.profile ? await withProfile(png, request.profile) : png;
  const preview = await createImageBitmap(request.profile ? file : picture, {
    resizeWidth: Math.max(1, Math.round(width * scale)),
    resizeHeight: Math.max(1, Math.round(height * scale)),
    resizeQuality: "medium",
  });
  return { file, width, height, painted, preview };
}

addEventListener("message", async ({ data }: MessageEvent<DecodeRequest>) => {
  const answer: DecodeAnswer = await decode(data).then(
    (decoded) => ({ decoded }),
    (error: unknown) => ({ error }),
  );
  postMessage(answer);
});
