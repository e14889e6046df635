import { byteTable } from "./crc";

/** A byte that may be wrong. To get the original byte, combine it with `change` by "exclusive or". */
interface Change {
  at: number;
  change: number;
}

/**
 * Finds the bytes whose damage would explain a wrong checksum. `difference`: the wrong and the right checksum, combined
 * by "exclusive or".
 *
 * A changed byte leaves a trace in the checksum that only depends on the change and on the number of bytes that follow.
 * So the search goes back byte by byte until a change at this place would leave exactly this trace.
 */
function findChanges(length: number, difference: number): Change[] {
  const table = byteTable();
  const byHighest = new Uint8Array(256);
  for (const [value, trace] of table.entries()) byHighest[trace >>> 24] = value;
  const found: Change[] = [];
  let trace = difference >>> 0;
  for (let at = length - 1; at >= 0; at--) {
    const change = byHighest[trace >>> 24]!;
    if (table[change] === trace) found.push({ at, change });
    trace = (((trace ^ table[change]!) << 8) | change) >>> 0;
  }
  return found;
}

const isSingleBit = ({ change }: Change): boolean => (change & (change - 1)) === 0;

/**
 * Repairs data in which a single byte has changed, for example because of a worn memory chip or cable. Returns false if
 * the data can't be repaired. `difference`: the wrong and the right checksum of the data, combined by "exclusive or".
 *
 * In long data, changes of different bytes can lead to the same wrong checksum. Only changes whose repair satisfies
 * `isValid` are considered, and the change of a single bit is preferred.
 */
export function repairByte(
  bytes: Uint8Array<ArrayBuffer>,
  difference: number,
  isValid: (bytes: Uint8Array<ArrayBuffer>) => boolean,
): boolean {
  const fits = ({ at, change }: Change) => {
    bytes[at]! ^= change;
    const valid = isValid(bytes);
    bytes[at]! ^= change;
    return valid;
  };
  const valid = findChanges(bytes.length, difference).filter(fits);
  const likely = valid.filter(isSingleBit);
  const [only, ...others] = likely.length ? likely : valid;
  if (!only || others.length) return false;
  bytes[only.at]! ^= only.change;
  return true;
}
