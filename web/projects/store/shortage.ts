import type { StorageFigures } from "./api";

const MB = 1_048_576;
/** The user hears of it when less than this is left, and again when it gets that much worse. */
const LEVELS = [1024 * MB, 256 * MB, 64 * MB];

/** Bytes that can still be stored, as far as anybody knows. */
export const roomLeft = ({ free, quota, usage }: StorageFigures): number =>
  free ?? (quota ? Math.max(0, quota - usage) : Number.POSITIVE_INFINITY);

/** How many of the levels lie above it; 0: there is enough. */
export const shortage = (room: number): number => LEVELS.filter((level) => room < level).length;
