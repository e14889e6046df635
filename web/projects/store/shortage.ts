import { App } from "../../core/app";
import { Projects, type StorageFigures } from "./api";

const MB = 1_048_576;
/** The user is warned each time the free space falls below one of these levels, in bytes. */
const WARNING_LEVELS = [1024 * MB, 256 * MB, 64 * MB];
const MIN_FREE_BYTES = 64 * MB;

/** Returns how many bytes can still be stored; infinite if unknown. */
export const roomLeft = ({ free, quota, usage }: StorageFigures): number =>
  free ?? (quota ? Math.max(0, quota - usage) : Number.POSITIVE_INFINITY);

/** Returns how many of the warning levels have been reached; 0 means that there is enough space. */
export const shortage = (room: number): number => WARNING_LEVELS.filter((level) => room < level).length;

/**
 * Whether the library has enough free space for `size` more bytes. Call this before copying a film: copying may take
 * minutes, and would fail in the end if the disk is too full.
 */
export async function hasRoom(size: number): Promise<boolean> {
  const figures = await Projects.storage();
  // Keep some space free on the disk, so that later changes of the project can still be saved. Browsers don't tell how
  // much space the disk has (`figures.free`).
  return size <= roomLeft(figures) - (figures.free === undefined ? 0 : MIN_FREE_BYTES);
}

export function noRoom(): never {
  const reason = App.env.kind === "desktop" ? "ổ đĩa đã đầy" : "hết bộ nhớ trình duyệt";
  throw new DOMException(reason, "QuotaExceededError");
}
