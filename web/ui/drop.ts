import { UI } from "./api";

export const carriesFiles = ({ dataTransfer }: DragEvent): boolean =>
  dataTransfer?.types.includes("Files") === true;

/**
 * Returns the dropped files as the browser's `DataTransferItem` objects, from which a file or its handle can be read.
 * Leaves out dropped folders, and tells the user so.
 */
export function droppedItems({ dataTransfer }: DragEvent): DataTransferItem[] {
  const items = [...(dataTransfer?.items ?? [])].filter(({ kind }) => kind === "file");
  const isFolder = (item: DataTransferItem) => item.webkitGetAsEntry()?.isDirectory === true;
  const folders = items.filter(isFolder).map((item) => `"${item.webkitGetAsEntry()!.name}"`);
  if (folders.length)
    UI.toast(`${folders.join(", ")} là thư mục: hãy mở ra rồi kéo các tệp bên trong vào đây.`, "warn");
  return items.filter((item) => !isFolder(item));
}

/** Returns the dropped files. Call this at once in the handler of the drop, because browsers forget them afterwards. */
export const droppedFiles = (event: DragEvent): File[] =>
  droppedItems(event).flatMap((item) => item.getAsFile() ?? []);
