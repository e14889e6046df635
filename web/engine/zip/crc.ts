const POLYNOMIAL = 0xedb88320;
const WIDTH = 8;

let tables: Uint32Array[] | undefined;

/**
 * Creates eight lookup tables for computing CRC-32 checksums. With them, `crcUpdate` processes eight bytes at once,
 * which makes saving large projects much faster.
 */
function makeTables(): Uint32Array[] {
  const first = Uint32Array.from({ length: 256 }, (_, n) => {
    let value = n;
    for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ POLYNOMIAL : value >>> 1;
    return value;
  });
  const all = [first];
  for (let k = 1; k < WIDTH; k++) {
    all.push(all[k - 1].map((value) => first[value & 0xff] ^ (value >>> 8)));
  }
  return all;
}

/** Returns what each value of a single byte contributes to a checksum. */
export const byteTable = (): Uint32Array => (tables ??= makeTables())[0]!;

/** Returns the CRC-32 of the bytes. `crc` is the checksum of all bytes before them, or 0 at the start. */
export function crcUpdate(crc: number, bytes: Uint8Array): number {
  tables ??= makeTables();
  const [t0, t1, t2, t3, t4, t5, t6, t7] = tables;
  let c = ~crc;
  let i = 0;
  for (const end = bytes.length - (WIDTH - 1); i < end; i += WIDTH) {
    c ^= bytes[i] | (bytes[i + 1] << 8) | (bytes[i + 2] << 16) | (bytes[i + 3] << 24);
    c =
      t7[c & 0xff] ^
      t6[(c >>> 8) & 0xff] ^
      t5[(c >>> 16) & 0xff] ^
      t4[c >>> 24] ^
      t3[bytes[i + 4]] ^
      t2[bytes[i + 5]] ^
      t1[bytes[i + 6]] ^
      t0[bytes[i + 7]];
  }
  for (; i < bytes.length; i++) c = t0[(c ^ bytes[i]) & 0xff] ^ (c >>> 8);
  return ~c >>> 0;
}
