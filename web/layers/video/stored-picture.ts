import { newBitmap, noMemory, paintedBox, penOf } from "../../core/bitmap";
import { canvasBytes } from "../../core/memory";
import { onDisk } from "../../core/on-disk";
import { encodePicture } from "../drawing/encode";

/** A picture that was moved to the disk without loss. */
export interface StoredPicture {
  file: Blob;
  /** Bytes that the picture needs in memory. */
  bytes: number;
  /** A small copy, which the viewer shows until the picture is in memory again. */
  preview: ImageBitmap;
}

const PREVIEW_WIDTH = 480;

function isEmpty(picture: ImageBitmap): boolean {
  const { width, height } = picture;
  const pen = penOf(newBitmap(width, height));
  pen.drawImage(picture, 0, 0);
  return !paintedBox(pen.getImageData(0, 0, width, height));
}

/** Writes a copy of the picture to the disk. Throws an error if there is too little memory. */
export async function stored(picture: ImageBitmap): Promise<StoredPicture> {
  const { width, height } = picture;
  const file = await onDisk(await encodePicture(picture));
  const resizeWidth = Math.min(width, PREVIEW_WIDTH);
  const resizeHeight = Math.max(1, Math.round((height * resizeWidth) / width));
  const preview = await createImageBitmap(file, { resizeWidth, resizeHeight, resizeQuality: "medium" });
  // If there is too little memory, the browser may have encoded an empty picture.
  if (isEmpty(preview)) throw noMemory();
  return { file, bytes: canvasBytes(picture), preview };
}
