import type { MediaItem } from "../../core/records";
import { UI } from "../../ui/api";

/** Whether the file is still there. */
export function readable(file: Blob): Promise<boolean> {
  const byte = file.slice(0, 1).arrayBuffer();
  return byte.then(
    () => true,
    () => false,
  );
}

const told = new WeakSet<MediaItem>();

/** Tells once about a film of which only a part can be read. */
export async function tellDamaged(item: MediaItem | undefined): Promise<void> {
  if (!item?.file || told.has(item) || !(await readable(item.file)) || told.has(item)) return;
  told.add(item);
  const result = "Phần đọc được vẫn hiện và xuất bình thường, chỗ hỏng giữ hình trước đó.";
  UI.toast(`Tệp "${item.name}" bị hỏng một phần. ${result}`, "warn");
}
