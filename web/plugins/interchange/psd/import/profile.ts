import { crcUpdate } from "../../../../engine/zip/crc";

/**
 * Types of PNG chunks that tell how colours must be displayed. They are replaced by the colour profile of the PSD
 * file.
 */
const COLOR_CHUNKS = ["iCCP", "sRGB", "gAMA", "cHRM", "cICP"];
/** Length in bytes of the beginning of a PNG file, which must stay in front of all other chunks. */
const HEADER_END = 33;
/** Position of the name of the colour space in a colour profile. */
const COLOR_SPACE_OFFSET = 16;

const text = (bytes: Uint8Array, from: number, to: number) =>
  String.fromCharCode(...bytes.subarray(from, to));

/** Returns the document's colour profile if its pictures need one. sRGB needs none, since browsers assume it. */
export function neededProfile(profile: Uint8Array | undefined): Uint8Array | undefined {
  if (!profile || text(profile, COLOR_SPACE_OFFSET, COLOR_SPACE_OFFSET + 4) !== "RGB ") return undefined;
  return new TextDecoder("latin1").decode(profile).includes("sRGB IEC61966") ? undefined : profile.slice();
}

async function chunkOf(profile: Uint8Array): Promise<Uint8Array> {
  const packed = new Blob([profile as BlobPart]).stream().pipeThrough(new CompressionStream("deflate"));
  const data = new Uint8Array(await new Response(packed).arrayBuffer());
  const head = new TextEncoder().encode("iCCPICC\0\0");
  const chunk = new Uint8Array(8 + head.length + data.length);
  const view = new DataView(chunk.buffer);
  view.setUint32(0, chunk.length - 12);
  chunk.set(head, 4);
  chunk.set(data, 4 + head.length);
  view.setUint32(chunk.length - 4, crcUpdate(0, chunk.subarray(4, chunk.length - 4)));
  return chunk;
}

/** Returns a copy of the PNG that contains the colour profile. */
export async function withProfile(png: Blob, profile: Uint8Array): Promise<Blob> {
  const bytes = new Uint8Array(await png.arrayBuffer());
  const view = new DataView(bytes.buffer);
  const rest: Uint8Array[] = [];
  for (let at = HEADER_END; at < bytes.length; ) {
    const end = at + 12 + view.getUint32(at);
    if (!COLOR_CHUNKS.includes(text(bytes, at + 4, at + 8))) rest.push(bytes.subarray(at, end));
    at = end;
  }
  const parts = [bytes.subarray(0, HEADER_END), await chunkOf(profile), ...rest];
  return new Blob(parts as BlobPart[], { type: png.type });
}
