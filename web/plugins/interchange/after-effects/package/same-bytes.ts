const CHUNK_BYTES = 4 * 1_048_576;

/** Whether two files have equal contents. Reading stops at the first difference. */
export async function sameBytes(a: Blob, b: Blob): Promise<boolean> {
  if (a === b) return true;
  if (a.size !== b.size) return false;
  for (let at = 0; at < a.size; at += CHUNK_BYTES) {
    const [one, other] = await Promise.all(
      [a, b].map(async (blob) => new Uint8Array(await blob.slice(at, at + CHUNK_BYTES).arrayBuffer())),
    );
    if (!one!.every((byte, i) => byte === other![i])) return false;
  }
  return true;
}
