/**
 * Nearly every photo tells its size within this many bytes. In front of the size, cameras store a preview picture and
 * colour tables.
 */
const HEADER_BYTES = 1_048_576;

const PNG = 0x89504e47;
const JPEG = 0xffd8;
/** Whether a segment of this type tells the size of a JPEG picture. The excluded types in this range contain tables. */
const isSizeSegment = (type: number): boolean =>
  type >= 0xc0 && type <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(type);

function sizeInJpeg(view: DataView): [width: number, height: number] | null {
  for (let at = 2; at + 9 <= view.byteLength && view.getUint8(at) === 0xff; ) {
    const type = view.getUint8(at + 1);
    if (isSizeSegment(type)) return [view.getUint16(at + 7), view.getUint16(at + 5)];
    at += 2 + view.getUint16(at + 2);
  }
  return null;
}

/**
 * Reads the size in pixels from the beginning of a JPEG or PNG file, also if the browser can't show the picture. Other
 * formats can't contain pictures that are too large for browsers, or are hardly used for large ones.
 */
export async function pictureSize(file: Blob): Promise<[width: number, height: number] | null> {
  const view = new DataView(await file.slice(0, HEADER_BYTES).arrayBuffer());
  if (view.byteLength < 24) return null;
  if (view.getUint32(0) === PNG) return [view.getUint32(16), view.getUint32(20)];
  return view.getUint16(0) === JPEG ? sizeInJpeg(view) : null;
}
