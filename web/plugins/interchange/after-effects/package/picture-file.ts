import { EncodeLane } from "../../../../engine/encode";

/** The note lies among the first segments of a JPEG file; a preview of the photo may come before it. */
const HEAD = 131_072;
const JPEG = 0xffd8;
const SEGMENT = 0xff;
const APP1 = 0xe1;
const EXIF = 0x45786966;
const LITTLE = 0x4949;
const ORIENTATION = 0x0112;
const UPRIGHT = 1;

function noteIn(view: DataView, start: number): number {
  const little = view.getUint16(start) === LITTLE;
  const directory = start + view.getUint32(start + 4, little);
  const count = view.getUint16(directory, little);
  for (let i = 0; i < count; i++) {
    const entry = directory + 2 + i * 12;
    if (view.getUint16(entry, little) === ORIENTATION) return view.getUint16(entry + 8, little);
  }
  return UPRIGHT;
}

async function orientation(file: Blob): Promise<number> {
  const view = new DataView(await file.slice(0, HEAD).arrayBuffer());
  if (view.byteLength < 4 || view.getUint16(0) !== JPEG) return UPRIGHT;
  try {
    for (let at = 2; view.getUint8(at) === SEGMENT; at += 2 + view.getUint16(at + 2)) {
      if (view.getUint8(at + 1) === APP1 && view.getUint32(at + 4) === EXIF) return noteIn(view, at + 10);
    }
  } catch {
    // A segment that leads out of the file.
  }
  return UPRIGHT;
}

/** Vector drawings are only understood by elements. Null for a damaged file. */
async function drawn(file: Blob): Promise<ImageBitmap | null> {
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
  const lane = new EncodeLane();
  const { width: w, height: h } = picture;
  const file = await new Promise<Blob | null>((resolve) =>
    lane.encode({ picture, w, h, ...(type && { type }) }, resolve),
  );
  lane.close();
  return file;
}

/** Browsers know these formats, After Effects doesn't. */
const FOREIGN = /\.(webp|avif|svg)$/i;

/**
 * The file of a picture as After Effects can show it, and its name. Cameras store photos as they were held, with a note
 * which way is up that is not heeded there: a photo that needs it is stored anew.
 */
export async function pictureFile(file: Blob, name: string): Promise<{ blob: Blob; name: string }> {
  const foreign = FOREIGN.test(name);
  const same = { blob: file, name };
  if (!foreign && (await orientation(file)) === UPRIGHT) return same;
  const picture = await drawn(file);
  const blob = picture && (await encoded(picture, foreign ? "image/png" : undefined));
  return blob ? { blob, name: name.replace(FOREIGN, ".png") } : same;
}
