import type { StorageFigures } from "./api";

const MB = 1_048_576;
/** The user is warned each time the free space falls below one of these levels, in bytes. */
const WARNING_LEVELS = [1024 * MB, 256 * MB, 64 * MB];

/** Returns how many bytes can still be stored; infinite if unknown. */
export const roomLeft = ({ free, quota, usage }: StorageFigures): number =>
  free ?? (quota ? Math.max(0, quota - usage) : Number.POSITIVE_INFINITY);

/** Returns how many of the warning levels have been reached; 0 means that there is enough space. */
export const shortage = (room: number): number => WARNING_LEVELS.filter((level) => room < level).length;
