import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { UI } from "../../ui/api";
import { Media } from "./api";

/** Whether the file is still there. */
export function readable(file: Blob): Promise<boolean> {
  const byte = file.slice(0, 1).arrayBuffer();
  return byte.then(
    () => true,
    () => false,
  );
}

/** Whoever fails to read a medium at its address says so: when the file has gone, there may be another copy. */
export async function failedAt(url: string): Promise<void> {
  const item = Media.list().find((one) => one.url === url);
  if (item?.file && !(await readable(item.file))) App.emit("media:gone", { id: item.id });
}

/** An element whose file has gone tries for half a minute to read on. Milliseconds after which it is asked for. */
const STALLED = 1000;

/** Tells of an element's medium when its file can't be read any more. */
export function watchFile(element: HTMLMediaElement): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const check = () => void failedAt(element.src);
  const checkSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(() => element.readyState < HTMLMediaElement.HAVE_CURRENT_DATA && check(), STALLED);
  };
  element.addEventListener("error", check);
  for (const type of ["seeking", "waiting"]) element.addEventListener(type, checkSoon);
}

const told = new WeakSet<MediaItem>();

/** Tells once about a film of which only a part can be read. */
export async function tellDamaged(item: MediaItem | undefined): Promise<void> {
  if (!item?.file || told.has(item) || !(await readable(item.file)) || told.has(item)) return;
  told.add(item);
  const result = "Phần đọc được vẫn hiện và xuất bình thường, chỗ hỏng giữ hình trước đó.";
  UI.toast(`Tệp "${item.name}" bị hỏng một phần. ${result}`, "warn");
}
