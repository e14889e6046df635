import { PictureEncoder } from "../../../../engine/encode";

/**
 * Number of bytes at the beginning of a JPEG file that are searched for the photo's orientation. An embedded
 * thumbnail may come before the orientation.
 */
const SEARCHED_BYTES = 131_072;
const JPEG_MARKER = 0xffd8;
const SEGMENT_MARKER = 0xff;
const APP1 = 0xe1;
const EXIF_MARKER = 0x45786966;
const LITTLE_ENDIAN = 0x4949;
const ORIENTATION_TAG = 0x0112;
const UPRIGHT = 1;

function noteIn(view: DataView, start: number): number {
  const little = view.getUint16(start) === LITTLE_ENDIAN;
  const directory = start + view.getUint32(start + 4, little);
  const count = view.getUint16(directory, little);
  for (let i = 0; i < count; i++) {
    const entry = directory + 2 + i * 12;
    if (view.getUint16(entry, little) === ORIENTATION_TAG) return view.getUint16(entry + 8, little);
  }
  return UPRIGHT;
}

async function orientation(file: Blob): Promise<number> {
  const view = new DataView(await file.slice(0, SEARCHED_BYTES).arrayBuffer());
  if (view.byteLength < 4 || view.getUint16(0) !== JPEG_MARKER) return UPRIGHT;
  try {
    for (let at = 2; view.getUint8(at) === SEGMENT_MARKER; at += 2 + view.getUint16(at + 2)) {
      if (view.getUint8(at + 1) === APP1 && view.getUint32(at + 4) === EXIF_MARKER)
        return noteIn(view, at + 10);
    }
  } catch {
    // The file is damaged, so nobody knows how the picture was rotated. It counts as upright.
  }
  return UPRIGHT;
}

/**
 * Decodes a picture with an `<img>` element, which also reads vector drawings. Returns null if the file is damaged.
 */
async function decodeByElement(file: Blob): Promise<ImageBitmap | null> {
  const picture = new Image();
  picture.src = URL.createObjectURL(file);
  try {
    await picture.decode();
    const { naturalWidth: resizeWidth, naturalHeight: resizeHeight } = picture;
    return await createImageBitmap(picture, { resizeWidth, resizeHeight });
  } catch {
    return null;
  } finally {
    URL.revokeObjectURL(picture.src);
  }
}

async function encoded(picture: ImageBitmap, type?: "image/png"): Promise<Blob | null> {
  const encoder = new PictureEncoder();
  const { width: w, height: h } = picture;
  const file = await new Promise<Blob | null>((resolve) =>
    encoder.encode({ picture, w, h, ...(type && { type }) }, resolve),
  );
  encoder.close();
  return file;
}

/** Picture formats that browsers read and After Effects doesn't. */
const BROWSER_ONLY = /\.(webp|avif|svg)$/i;

/**
 * Returns a picture's file and name in a form that After Effects shows correctly. Cameras store photos unrotated,
 * with a note about their orientation. After Effects ignores this note, so rotated photos are encoded again.
 */
export async function pictureFile(file: Blob, name: string): Promise<{ blob: Blob; name: string }> {
  const isBrowserOnly = BROWSER_ONLY.test(name);
  const unchanged = { blob: file, name };
  if (!isBrowserOnly && (await orientation(file)) === UPRIGHT) return unchanged;
  const picture = await decodeByElement(file);
  const blob = picture && (await encoded(picture, isBrowserOnly ? "image/png" : undefined));
  return blob ? { blob, name: name.replace(BROWSER_ONLY, ".png") } : unchanged;
}
