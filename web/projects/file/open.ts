import { App } from "../../core/app";
import { faultOf, reasonOf } from "../../core/reasons";
import { Media } from "../../engine/media/api";
import type { ZipReader } from "../../engine/zip/api";
import { Project, type ProjectJSON } from "../../model/project/api";
import { EVERY_FILE } from "../../shell/files/accept";
import { isCancel } from "../../shell/files/allowed";
import { LastDir, type PickerOptions } from "../../shell/files/api";
import { showWithoutEnding } from "../../shell/files/last-dir";
import { mayGiveUpJob } from "../../shell/leave";
import { UI } from "../../ui/api";
import { type ProgressBox, ProjectFile } from "./api";
import { checkOpened, contentsOf, tellMissing } from "./damage";
import { remember } from "./on-disk";
import { giveUp, noteSource } from "./own-files";
import { bindDrawings, releaseLater } from "./pictures";
import { inMemory, isPackage, leaveOutEndless, openZip, parseDocument, readDocument } from "./read";
import { offerRelink } from "./relink";
import { noteParts } from "./sources";
import { isOwnName, KIND, nativeTarget, PACKAGES, PICKER } from "./target";
import { during } from "./work";

const QUESTION = "Dự án hiện tại có thay đổi chưa lưu. Vẫn mở dự án khác?";
const ACCEPT = ".kivrel,.svl,.json,application/json,application/zip";
async function openPlain(file: File, box: ProgressBox): Promise<void> {
  const json = parseDocument(await file.text());
  box.signal.throwIfAborted();
  box.set(0.6, "Dựng dự án...");
  Project.loadJSON(json, { quiet: true });
  ProjectFile.handle = null;
}

async function copies(json: ProjectJSON, zip: ZipReader): Promise<Map<string, Uint8Array<ArrayBuffer>>> {
  const found = new Map<string, Uint8Array<ArrayBuffer>>();
  const copy = async (meta: NonNullable<ProjectJSON["media"]>[number]) => {
    const bytes = await inMemory(zip, meta);
    if (bytes) found.set(meta.asset!, bytes);
  };
  await Promise.all((json.media ?? []).map(copy));
  return found;
}

type LibraryFiles = ReadonlyMap<string, Blob>;

let openedWhole = false;

/** Whether the package that was opened last was intact and contained every medium and drawing of its project. */
export const isWhole = (): boolean => openedWhole;

/**
 * Opens a project package. Returns false if the package is damaged or lacks some of its files.
 *
 * `handle`: the file that the next save overwrites.
 */
async function openPackage(
  file: File,
  handle: typeof ProjectFile.handle,
  box: ProgressBox,
  libraryFiles?: LibraryFiles,
): Promise<boolean> {
  const zip = await openZip(file, libraryFiles);
  box.signal.throwIfAborted();
  box.set(0.3, "Đọc project.json");
  const { json, isIntact } = await readDocument(file, zip);
  box.signal.throwIfAborted();
  // Pictures with endlessly nested shapes would block the page.
  const hasEndlessPictures = await leaveOutEndless(json, zip);
  const contents = contentsOf(json);
  const count = json.media?.length ?? 0;
  box.set(0.55, `Nạp ${count} media + bitmap lớp vẽ`);
  const addresses = await bindDrawings(json, zip);
  const memory = await copies(json, zip);
  if (box.signal.aborted) addresses.forEach(URL.revokeObjectURL);
  box.signal.throwIfAborted();
  releaseLater(addresses);
  Project.loadJSON(json, { quiet: true, restoreMedia: (list) => Media.fromPackage(list, zip, memory) });
  box.set(1, "Xong");
  UI.toast(`Đã mở ${file.name} (${count} media)`);
  checkOpened(file, zip, contents, handle);
  openedWhole = isIntact && !hasEndlessPictures && contents.every(({ name }) => zip.has(name));
  // Tell the user which files are missing in the package. Missing media of a library project (`libraryFiles` is set)
  // are left out, because the library itself offers to relink them.
  const expected = libraryFiles ? contents.filter(({ mediaId }) => !mediaId) : contents;
  return tellMissing(file, zip, expected) && isIntact && !hasEndlessPictures;
}

/**
 * Opens a project file. Returns its kind: "package" for a file with media, "plain" for a JSON document. Null if
 * opening failed or was cancelled.
 *
 * `libraryFiles`: media of a library project, which are stored outside the project file.
 */
async function read(
  file: File,
  handle: typeof ProjectFile.handle,
  box: ProgressBox,
  libraryFiles?: LibraryFiles,
): Promise<"package" | "plain" | null> {
  box.set(0.05, `Đọc ${file.name}`);
  try {
    if (!(await isPackage(file))) {
      await openPlain(file, box);
      return "plain";
    }
    const isComplete = await openPackage(file, handle, box, libraryFiles);
    ProjectFile.handle = handle;
    remember(handle, file);
    noteSource(file.name);
    if (!libraryFiles) noteParts(Media.list(), file.name);
    // A damaged file is not overwritten, since somebody may still be able to repair it.
    if (!isComplete && handle) giveUp(handle);
    return "package";
  } catch (error) {
    // The user clicked Cancel. The open project is unchanged.
    if (box.signal.aborted) return null;
    console.warn("[Mở dự án]", error);
    UI.toast(`Không mở được dự án: ${faultOf(error)}`, "error");
    return null;
  }
}

/**
 * Opens a project file that the user has picked. First stores the open project in the library, so that the user can
 * return to it.
 */
async function openPicked(file: File, handle: typeof ProjectFile.handle = null): Promise<void> {
  if (!(await mayGiveUpJob("Mở"))) return;
  await App.Projects?.saveDocument();
  await ProjectFile.openFile(file, handle);
}

async function askHost(bridge: NonNullable<typeof svlNative>): Promise<void> {
  const extensions = ["kivrel", "svl", "json"];
  const filters = [{ name: "Dự án Kivrel", extensions }, ...EVERY_FILE];
  const reply = await bridge.openDialog!({ filters });
  const path = reply.filePaths[0];
  if (path) await openPicked(await bridge.fileAt(path), nativeTarget(path));
}

async function pickAndOpen(): Promise<void> {
  if (globalThis.svlNative?.openDialog) {
    await askHost(globalThis.svlNative);
    return;
  }
  if (!LastDir.usable()) {
    const [file] = await App.pickFiles("file-open", ACCEPT, false);
    if (file) await openPicked(file);
    return;
  }
  const options: PickerOptions = {
    id: PICKER,
    multiple: false,
    types: [
      {
        description: "Dự án Kivrel (.kivrel / .svl)",
        accept: { ...PACKAGES, "application/json": [".json"] },
      },
    ],
  };
  showWithoutEnding(options);
  const picker = (given: PickerOptions) => window.showOpenFilePicker!(given);
  const [handle] = await LastDir.call(picker, LastDir.opts(KIND, options));
  LastDir.set(KIND, handle);
  const file = await handle.getFile();
  await openPicked(file, isOwnName(handle.name) ? handle : null);
}

export const opening = {
  async open() {
    if (App.state.dirty && !(await UI.confirm(QUESTION, "Mở"))) return;
    try {
      await pickAndOpen();
    } catch (error) {
      if (!isCancel(error)) UI.toast(`Không mở được: ${reasonOf(error)}`, "error");
    }
  },

  async openFile(file, handle = null, libraryFiles?) {
    if (ProjectFile.busy()) return false;
    if (!file.size) {
      const advice =
        "lần lưu trước bị lỗi nên tệp không có dữ liệu. Hãy mở bản lưu khác hoặc dự án trong màn hình dự án " +
        "(Ctrl+Shift+H).";
      UI.toast(`Tệp "${file.name}" rỗng (0 byte): ${advice}`, "error");
      return false;
    }
    const opened = await during("open", "Đang mở dự án...", (box) => read(file, handle, box, libraryFiles));
    if (opened === "plain") offerRelink();
    return opened !== null;
  },
} satisfies Partial<typeof ProjectFile>;
