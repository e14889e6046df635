/** Ids of some elements of Matroska files, to which WebM files belong as well. */
export const SEGMENT = 0x18538067;
export const INFO = 0x1549a966;
export const TRACKS = 0x1654ae6b;
export const CLUSTER = 0x1f43b675;
export const CUES = 0x1c53bb6b;

type Content = Uint8Array<ArrayBuffer> | readonly Uint8Array<ArrayBuffer>[];

export function joined(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const all = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    all.set(part, at);
    at += part.length;
  }
  return all;
}

/** Writes a whole number with the given number of bytes, the highest one first. */
export function number(value: number, bytes: number): Uint8Array<ArrayBuffer> {
  const written = new Uint8Array(bytes);
  for (let i = bytes - 1, rest = value; i >= 0; i--, rest = Math.floor(rest / 256)) written[i] = rest % 256;
  return written;
}

export function decimal(value: number): Uint8Array<ArrayBuffer> {
  const written = new Uint8Array(8);
  new DataView(written.buffer).setFloat64(0, value);
  return written;
}

/** Returns the beginning of a Matroska element: its id and the size of its content. */
export function headOf(id: number, size: number): Uint8Array<ArrayBuffer> {
  const idBytes = id > 0xffffff ? 4 : id > 0xffff ? 3 : id > 0xff ? 2 : 1;
  const sizeBytes = number(size, 8);
  sizeBytes[0] = 1;
  return joined([number(id, idBytes), sizeBytes]);
}

export function element(id: number, content: Content): Uint8Array<ArrayBuffer> {
  const bytes = content instanceof Uint8Array ? content : joined(content);
  return joined([headOf(id, bytes.length), bytes]);
}

export const text = (value: string) => new TextEncoder().encode(value);
