import { App } from "../../core/app";
import type { PopupMenuItem } from "../../core/defs";
import { placeText } from "../../core/deliveries";
import { reasonOf } from "../../core/reasons";
import { util } from "../../core/util";
import { withEnding } from "../../engine/media/ending";
import { UI } from "../../ui/api";
import { typeFirst } from "../../ui/dialog";
import { tellAbsent } from "../file/save";
import { type LibraryProjectMeta, Projects } from "../store/api";
import { withProgress } from "../store/patience";

const SAVING = "Đang lưu dự án...";

function renameDialog({ id, name }: LibraryProjectMeta): void {
  const input = util.h("input", { class: "f-input wide", type: "text", value: name });
  const apply = async (close: () => void) => {
    close();
    await Projects.rename(id, input.value);
    await Projects.refresh();
  };
  const dialog = UI.dialog({
    title: "Đổi tên dự án",
    width: 380,
    content: input,
    buttons: [{ label: "Hủy" }, { label: "Đổi tên", primary: true, run: (close) => void apply(close) }],
  });
  typeFirst(dialog, input);
}

async function duplicate({ id, name }: LibraryProjectMeta): Promise<void> {
  if (!(await withProgress(SAVING, Projects.duplicate(id)))) return;
  await Projects.refresh();
  UI.toast(`Đã nhân bản "${name}"`);
}

/**
 * Downloads a stored project as a file. A failure must be shown, since the user may rely on this file as a backup.
 */
async function saveFile({ id, name }: LibraryProjectMeta): Promise<void> {
  try {
    const { blob, absent } = await withProgress(SAVING, Projects.packageOf(id));
    const given = await util.download(blob, `${util.safeName(name)}.kivrel`);
    if (!given) return;
    UI.toast(`Đã lưu ${given.name} (${util.fmtBytes(blob.size)})${placeText(given)}`);
    tellAbsent(absent, id === Projects.current);
  } catch (error) {
    UI.toast(`Không lưu được dự án: ${reasonOf(error)}`, "error");
  }
}

async function remove({ id, name }: LibraryProjectMeta): Promise<void> {
  const question = `Xóa dự án "${name}" khỏi máy này? Không hoàn tác được.`;
  if (!(await UI.confirm(question, "Xóa"))) return;
  await withProgress("Đang xóa dự án...", Projects.remove(id));
  await Projects.refresh();
}

/** Returns the menu of a project's card. */
export function cardMenu(meta: LibraryProjectMeta): PopupMenuItem[] {
  const run = (work: (meta: LibraryProjectMeta) => Promise<unknown>) => () => {
    work(meta).catch((error) => console.warn("[Màn hình dự án]", error));
  };
  return [
    { label: "Mở", run: run(({ id }) => Projects.open(id)) },
    { label: "Đổi tên…", run: () => renameDialog(meta) },
    { label: "Nhân bản", run: run(duplicate) },
    { label: "Lưu ra tệp .svl…", run: run(saveFile) },
    { label: "Xóa…", run: run(remove) },
  ];
}

/**
 * Creates a project from dropped files: opens the first project file among them and imports all others into it. The next
 * save writes to the project file again, if the browser has given a handle of it.
 */
export async function takeFiles(items: readonly DataTransferItem[]): Promise<void> {
  // Read all items at once, before the first `await`: browsers discard them after the drop event.
  const dropped = items.map((item) => item.getAsFile()!);
  const handles = items.map(async (item) => item.getAsFileSystemHandle?.().catch(() => null));
  const files = await Promise.all(dropped.map(withEnding));
  const index = files.findIndex(({ name }) => App.Formats.isProjectName(name));
  const others = files.filter((_, i) => i !== index);
  if (!(await Projects.create())) return;
  const handle = await handles[index];
  const target = handle?.kind === "file" ? (handle as FileSystemFileHandle) : null;
  if (index >= 0) await App.ProjectFile.openFile(dropped[index]!, target);
  if (others.length) await App.importFiles(others, { add: true });
}
