/** Nearly every picture file describes itself within this many bytes, before its pixels begin. */
const HEAD_BYTES = 65_536;

/** This bit in the head of a WebP file means that the picture is animated. */
const WEBP_ANIMATION_FLAG = 2;

/**
 * Whether a picture file may contain several pictures, by its first bytes. Decoding every imported file for this would
 * take long. GIF files don't tell how many pictures they contain, so the answer for them is always true.
 */
export async function mayBeAnimated(file: Blob): Promise<boolean> {
  const head = new Uint8Array(await file.slice(0, HEAD_BYTES).arrayBuffer());
  const text = new TextDecoder("latin1").decode(head);
  if (text.startsWith("PNG", 1)) {
    // An animated PNG file contains the word "acTL" before its pixels, which begin after the word "IDAT".
    const beforePixels = text.split("IDAT", 1)[0]!;
    return beforePixels.length === text.length || beforePixels.includes("acTL");
  }
  if (text.startsWith("WEBP", 8)) return text.startsWith("VP8X", 12) && !!(head[20]! & WEBP_ANIMATION_FLAG);
  if (text.startsWith("ftyp", 4))
    return text.slice(8, new DataView(head.buffer).getUint32(0)).includes("avis");
  return true;
}
