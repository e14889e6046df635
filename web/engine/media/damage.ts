import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { UI } from "../../ui/api";
import { areReadableInWorker } from "../file-checks";
import { limited } from "../time-limit";
import { Media } from "./api";

/** Whether the file can still be read. */
export function readable(file: Blob): Promise<boolean> {
  const byte = file.slice(0, 1).arrayBuffer();
  return byte.then(
    () => true,
    () => false,
  );
}

/** Milliseconds without an answer after which the end of a file counts as missing. A resting disk needs a few seconds. */
const LAST_BYTE_LIMIT_MS = 15_000;

/**
 * Whether a stored copy can be read to its end. If the original was emptied while a browser copied it, the copy ends
 * early, but the browser reports its full size, and never answers when the missing part is read.
 */
export async function isWhole(copy: Blob): Promise<boolean> {
  const lastByte = copy.slice(-1).arrayBuffer();
  return limited(lastByte, LAST_BYTE_LIMIT_MS, "").then(
    ({ byteLength }) => byteLength > 0 || !copy.size,
    () => false,
  );
}

/** Up to this many files are checked directly. More files are checked in a worker, so that the page stays fluid. */
const MAX_FILES_IN_PAGE = 4;

/** Returns for each file whether it can still be read. */
export async function areReadable(files: readonly (Blob | undefined)[]): Promise<boolean[]> {
  const present = files.filter((file) => file !== undefined);
  const inWorker = present.length > MAX_FILES_IN_PAGE ? await areReadableInWorker(present) : undefined;
  const answers = inWorker ?? (await Promise.all(present.map(readable)));
  let next = 0;
  return files.map((file) => file !== undefined && answers[next++]!);
}

/** Call this when a medium can't be read at `url`. If its file is gone, `media:gone` starts the search for a copy. */
export async function failedAt(url: string): Promise<void> {
  const item = Media.list().find((one) => one.url === url);
  if (item?.file && !(await readable(item.file))) App.emit("media:gone", { id: item.id });
}

/**
 * Milliseconds that an element may wait for data before its file is checked. If the file is gone, the element itself
 * reports an error only after half a minute.
 */
const MAX_WAIT_MS = 1000;

/**
 * Checks a media element's file whenever the element can't load data. If the file was moved or deleted, the event
 * `media:gone` is emitted, and the program looks for a copy of the file.
 */
export function watchFile(element: HTMLMediaElement): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const check = () => void failedAt(element.src);
  const checkSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(() => element.readyState < HTMLMediaElement.HAVE_CURRENT_DATA && check(), MAX_WAIT_MS);
  };
  element.addEventListener("error", check);
  for (const type of ["seeking", "waiting"]) element.addEventListener(type, checkSoon);
}

const reportedItems = new WeakSet<MediaItem>();

/** Tells the user, once for each film, that only a part of the film can be read. */
export async function tellDamaged(item: MediaItem | undefined): Promise<void> {
  if (!item?.file || reportedItems.has(item) || !(await readable(item.file)) || reportedItems.has(item))
    return;
  reportedItems.add(item);
  const result = "Phần đọc được vẫn hiện và xuất bình thường, chỗ hỏng giữ hình trước đó.";
  UI.toast(`Tệp "${item.name}" bị hỏng một phần. ${result}`, "warn");
}

/**
 * The largest picture, in pixels, that is reported as damaged if it can't be decoded. Larger ones may be whole: perhaps
 * there is only too little memory to decode them.
 */
const MAX_REPORTED_PIXELS = 100_000_000;

/**
 * Call this when a photo can be shown but not decoded as a whole. Browsers leave out the missing part without an error,
 * for example if the photo wasn't copied completely.
 */
export function tellCutPicture({ name, file }: MediaItem, width: number, height: number): void {
  if (!file || file.type.startsWith("image/svg") || width * height > MAX_REPORTED_PIXELS) return;
  UI.toast(`Ảnh "${name}" bị hỏng hoặc chép chưa xong: chỉ phần đọc được hiện ra.`, "warn");
}
