import type { Bitmap } from "../../core/bitmap";
import { takingTurns } from "../../core/turns";
import { PictureEncoder } from "../../engine/encode";

let encoder: PictureEncoder | null = null;
const inTurn = takingTurns();

/**
 * Encodes the bitmap as a PNG file. This takes up to a second for a large bitmap, so a worker does it with a copy,
 * and the user can go on painting.
 */
export function encodePicture(bitmap: Bitmap | HTMLCanvasElement | ImageBitmap): Promise<Blob> {
  const copy = createImageBitmap(bitmap);
  const { width: w, height: h } = bitmap;
  return inTurn(async () => {
    encoder ??= new PictureEncoder();
    const picture = await copy;
    const done = await new Promise<Blob | null>((resolve) =>
      encoder!.encode({ picture, w, h, type: "image/png" }, resolve),
    );
    if (!done) throw new Error("Không nén được hình của lớp vẽ");
    return done;
  });
}
