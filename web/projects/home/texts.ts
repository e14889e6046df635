import { util } from "../../core/util";
import type { LibraryProjectMeta, StorageFigures } from "../store/api";
import { shortage } from "../store/shortage";

const DAY = 86_400_000;
/** The user is warned when more than this fraction of the browser's storage is used. */
const NEARLY_FULL = 0.8;

/** Formats seconds as 1:05, or as 1:02:05 from one hour on. */
export function durationText(duration: number): string {
  const seconds = Math.round(duration);
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  const rest = util.pad2(seconds % 60);
  return hours ? `${hours}:${util.pad2(minutes)}:${rest}` : `${minutes}:${rest}`;
}

export function dateText(at: number, now = Date.now()): string {
  const date = new Date(at);
  const time = `${util.pad2(date.getHours())}:${util.pad2(date.getMinutes())}`;
  const isDayOf = (moment: number) => date.toDateString() === new Date(moment).toDateString();
  if (isDayOf(now)) return `Hôm nay ${time}`;
  if (isDayOf(now - DAY)) return `Hôm qua ${time}`;
  return `${date.toLocaleDateString("vi-VN")} ${time}`;
}

export function cardText({ modified, size, width, height }: LibraryProjectMeta): string {
  const parts = [dateText(modified)];
  if (size) parts.push(util.fmtBytes(size));
  if (width) parts.push(`${width}×${height}`);
  return parts.join(" • ");
}

/** Tells how many stored projects are damaged and in which folders their files are, so that they can be repaired. */
function damagedText(folders: readonly string[]): string {
  if (!folders.length) return "";
  const where = folders.join(", ");
  return ` • ${folders.length} dự án bị hỏng, không mở được; tệp của chúng vẫn còn trong ${where}`;
}

/**
 * Returns the text below the list of projects. `unreadable`: the reason why the projects can't be read now. Without
 * this reason the user might believe that the projects are lost.
 */
export function countText(count: number, unreadable = "", damaged: readonly string[] = []): string {
  if (unreadable)
    return `Hiện chưa đọc được các dự án đã lưu: ${unreadable}. Khắc phục xong, hãy mở lại màn hình này.`;
  if (count || damaged.length) return `${count} dự án${damagedText(damaged)}`;
  return "Chưa có dự án nào — bấm Tạo dự án mới hoặc kéo tệp video / ảnh vào.";
}

export function storageText({ usage, quota, persisted, free }: StorageFigures, touch: boolean): string {
  if (free !== undefined)
    return `Thư viện dự án: đã dùng ${util.fmtBytes(usage)} • ổ đĩa còn ${util.fmtBytes(free)} • lưu bền ✓ • Mọi thay đổi được TỰ LƯU.`;
  const used = `Bộ nhớ trình duyệt: đã dùng ${util.fmtBytes(usage)}`;
  const of = quota ? ` / ${util.fmtBytes(quota)}` : "";
  const advice = touch ? '; trên iPad hãy dùng bản "Thêm vào MH chính"' : "";
  const kept = persisted ? " • lưu bền ✓" : ` • chưa lưu bền (trình duyệt có thể dọn khi đầy máy${advice})`;
  return `${used}${of}${kept} • Mọi thay đổi được TỰ LƯU.`;
}

export const nearlyFull = ({ usage, quota, free }: StorageFigures): boolean =>
  free === undefined ? quota > 0 && usage > quota * NEARLY_FULL : shortage(free) > 0;
