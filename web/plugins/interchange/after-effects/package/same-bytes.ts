const CHUNK = 4 * 1_048_576;

/** Reads both only as far as they agree. */
export async function sameBytes(a: Blob, b: Blob): Promise<boolean> {
  if (a === b) return true;
  if (a.size !== b.size) return false;
  for (let at = 0; at < a.size; at += CHUNK) {
    const [one, other] = await Promise.all(
      [a, b].map(async (blob) => new Uint8Array(await blob.slice(at, at + CHUNK).arrayBuffer())),
    );
    if (!one!.every((byte, i) => byte === other![i])) return false;
  }
  return true;
}
