/**
 * A box, which is a block of data in an MP4 or MOV file. All positions are byte offsets; `body` follows the box's
 * header.
 */
export interface Box {
  type: string;
  start: number;
  body: number;
  end: number;
}

export const text4 = (view: DataView, at: number): string =>
  String.fromCharCode(view.getUint8(at), view.getUint8(at + 1), view.getUint8(at + 2), view.getUint8(at + 3));

export const size64 = (view: DataView, at: number): number =>
  view.getUint32(at) * 2 ** 32 + view.getUint32(at + 4);

/** Returns a copy of the bytes in a range. */
export const bytesOf = (view: DataView<ArrayBuffer>, from: number, to: number): Uint8Array<ArrayBuffer> =>
  new Uint8Array(view.buffer, view.byteOffset + from, to - from).slice();

/**
 * An MP4 file consists of sections called boxes. Returns the boxes that lie completely between two positions of
 * `view`.
 */
export function boxes(view: DataView, from: number, to: number): Box[] {
  const list: Box[] = [];
  for (let at = from; at + 8 <= to; ) {
    let size = view.getUint32(at);
    let header = 8;
    if (size === 1) {
      if (at + 16 > to) break;
      size = size64(view, at + 8);
      header = 16;
    } else if (size === 0) size = to - at;
    if (size < header || at + size > to) break;
    list.push({ type: text4(view, at + 4), start: at, body: at + header, end: at + size });
    at += size;
  }
  return list;
}

export function child(view: DataView, box: Box | undefined, ...path: string[]): Box | undefined {
  let found = box;
  for (const type of path) {
    found = found && boxes(view, found.body, found.end).find((one) => one.type === type);
  }
  return found;
}

/**
 * Yields the top-level boxes (sections) of an MP4 file. Only the header of each box is read, so even a very long film
 * takes only a few small reads.
 */
export async function* fileBoxes(file: Blob, limit: number): AsyncGenerator<Box> {
  let at = 0;
  for (let n = 0; n < limit && at + 8 <= file.size; n++) {
    const head = new DataView(await file.slice(at, at + 16).arrayBuffer());
    let size = head.getUint32(0);
    let header = 8;
    if (size === 1 && head.byteLength === 16) {
      size = size64(head, 8);
      header = 16;
    } else if (size === 0) size = file.size - at;
    if (size < header) return;
    yield { type: text4(head, 4), start: at, body: at + header, end: at + size };
    at += size;
  }
}

export interface SoundCoding {
  /** Type of the elementary stream; 0x40 is AAC. */
  stream: number;
  /** Configuration of the decoder. Its first five bits tell the variant of AAC. */
  config: Uint8Array<ArrayBuffer> | null;
}

/** Reads the codec from the "esds" box of an mp4a track. Returns null if the box names no codec. */
export function readEsds(view: DataView<ArrayBuffer>, esds: Box): SoundCoding | null {
  let at = esds.body + 4;
  let stream: number | null = null;
  while (at < esds.end) {
    const tag = view.getUint8(at++);
    let size = 0;
    for (let i = 0; i < 4; i++) {
      const byte = view.getUint8(at++);
      size = (size << 7) | (byte & 0x7f);
      if (!(byte & 0x80)) break;
    }
    if (tag === 3) {
      const flags = view.getUint8(at + 2);
      at += 3;
      if (flags & 0x80) at += 2;
      if (flags & 0x40) at += 1 + view.getUint8(at);
      if (flags & 0x20) at += 2;
    } else if (tag === 4) {
      stream = view.getUint8(at);
      at += 13;
    } else if (tag === 5 && stream !== null) {
      return { stream, config: bytesOf(view, at, Math.min(at + size, esds.end)) };
    } else at += size;
  }
  return stream === null ? null : { stream, config: null };
}
