import { App } from "../../core/app";
import { placeText } from "../../core/deliveries";
import { reasonOf } from "../../core/reasons";
import { util } from "../../core/util";
import { Media } from "../../engine/media/api";
import { Zip } from "../../engine/zip/api";
import { SaveTarget } from "../../shell/files/api";
import { UI } from "../../ui/api";
import { type BuiltPackage, type ProgressBox, ProjectFile, type ProjectTarget } from "./api";
import { finishPictureCheck } from "./damage";
import { askAboutChangedFile, changedSince, mediaInFile, remember, seenOf } from "./on-disk";
import { giveUp, noteSource, proposedName } from "./own-files";
import { isMediaError, keepRemovedMedia, mediaError, namesOf, readFrom } from "./sources";
import { allowWriting, askTarget, stillThere } from "./target";
import { answerTo, during, isAsking, storeFirst, withNotice } from "./work";
import { removeEmpty, writeTo } from "./write";

/** Fraction of the progress bar for building the package. The rest is for writing it. */
const BUILDING_SHARE = 0.9;

/** Thrown when writing to the chosen file fails. Saving to another file may still work. */
class TargetError extends Error {
  constructor(override readonly cause: unknown) {
    super(reasonOf(cause));
  }
}

function blameTarget(error: unknown): never {
  throw new TargetError(error);
}

/**
 * Throws if a media file is missing or the package would be too large. This runs before the file dialog: the browser
 * creates or empties the chosen file at once, so a save that can't succeed must stop earlier.
 *
 * Unreadable media files are replaced by copies if there are any. `quietly`: don't tell the user about this.
 */
async function requireMedia(quietly = false): Promise<void> {
  const lost = await ProjectFile.rescueMedia(quietly);
  if (lost.length) throw mediaError(lost);
  Zip.check(Media.list().map(({ name, file }) => ({ name, size: file?.size ?? 0 })));
}

/**
 * Returns the file of the last save. If this file no longer exists, tells the user and returns null; the save then
 * asks for a new file.
 */
async function lastTarget(box: ProgressBox): Promise<ProjectTarget | null> {
  await finishPictureCheck((fraction) => box.set(fraction, "Kiểm tra hình của các lớp vẽ..."));
  const { handle } = ProjectFile;
  if (!handle || (await stillThere(handle))) return handle;
  ProjectFile.handle = null;
  const text = `Tệp "${handle.name || "dự án"}" đã bị xoá hoặc di chuyển — hãy chọn nơi lưu mới.`;
  UI.toast(text, "warn");
  return null;
}

/** Returns the result of `work`, or `otherwise` as soon as the user cancels. */
const unlessCancelled = <T>(work: Promise<T>, { signal }: ProgressBox, otherwise: T): Promise<T> =>
  Promise.race([work, new Promise<T>((done) => signal.addEventListener("abort", () => done(otherwise)))]);

const COPYING = "Đợi thư viện chép xong media, rồi hãy chọn nơi lưu...";

/**
 * Lets the user choose a file for the project. Browsers may replace the chosen file at once, although the library still
 * needs media from it. So the library first copies all media, which takes minutes for films; the user can cancel
 * meanwhile. The desktop window replaces the file only at the end of the save. There it is enough that
 * `untilReplaceable` waits for films that only this file contains.
 */
async function chooseTarget(
  box: ProgressBox,
): Promise<{ target: ProjectTarget | null; name: string } | null> {
  if (!SaveTarget.native()) {
    box.set(0, COPYING);
    await unlessCancelled(Promise.resolve(App.Projects?.untilComplete?.(box.signal)), box, undefined);
  }
  if (box.signal.aborted) return null;
  box.showCancel(false);
  const last = (await App.Projects?.lastFile?.()) ?? ProjectFile.handle;
  const name = await proposedName(last);
  const target = await askTarget(name, last);
  return target === "cancel" ? null : { target, name: target?.name || name };
}

const COPYING_FROM = "Đợi thư viện chép media từ tệp cũ...";

/**
 * A save replaces the project file `target`. If the library still lacks films that only this file contains, waits until
 * they are copied. Returns false if the user has cancelled meanwhile.
 */
async function untilReplaceable(target: ProjectTarget | null, box: ProgressBox): Promise<boolean> {
  if (!target || !App.Projects?.reasonToKeep) return true;
  box.set(0, COPYING_FROM);
  box.showCancel(true);
  const reason = await unlessCancelled(App.Projects.reasonToKeep(target, box.signal), box, "");
  box.showCancel(false);
  if (box.signal.aborted) return false;
  if (reason) blameTarget(new Error(reason));
  return true;
}

async function build(box: ProgressBox): Promise<BuiltPackage> {
  box.set(0, "Chuẩn bị gói...");
  return ProjectFile.buildPackage((fraction, name) => box.set(BUILDING_SHARE * fraction, name));
}

/**
 * Returns the error to show. If a media file has vanished during the save, that is the real cause, whatever else
 * failed.
 */
async function causeOf(error: unknown): Promise<unknown> {
  const lost = await ProjectFile.checkMedia();
  return lost.length ? mediaError(lost) : error;
}

/**
 * Writes the project package to the chosen file. Afterwards, the program reads the project's media from this file.
 *
 * `filesBefore`: the files from which the package was built, by media id. A medium that was linked to another file
 * meanwhile isn't read from the package.
 */
async function write(
  target: ProjectTarget,
  built: BuiltPackage,
  filesBefore: ReadonlyMap<string, Blob | undefined>,
  box: ProgressBox,
): Promise<void> {
  const { size } = built.blob;
  const show = (fraction: number) => {
    // After the last byte, the browser checks the whole file before it replaces the old one. That takes a while.
    const text = fraction < 1 ? "Ghi tệp..." : "Hoàn tất tệp...";
    box.set(BUILDING_SHARE + (1 - BUILDING_SHARE) * fraction, text);
  };
  await writeTo(target, built.blob, show, (file) => {
    if (file.size !== size) throw new Error(`tệp chỉ có ${file.size} trong ${size} byte`);
    ProjectFile.handle = target;
    remember(target, file);
    noteSource(target.name);
    readFrom(file, built, filesBefore);
  });
}

/**
 * Builds a project file with all media, and writes it to `target`. Without a target, the file is downloaded. Returns
 * false if the user cancelled the download.
 */
async function buildAndWrite(target: ProjectTarget | null, name: string, box: ProgressBox): Promise<boolean> {
  const filesBefore = new Map(Media.list().map(({ id, file }) => [id, file]));
  const built = await build(box);
  if (target) {
    const crcs = new Map(built.entries.map(({ name, crc }) => [name, crc]));
    const contents = Object.fromEntries(
      built.mediaEntries.map(({ id, name, size }) => [id, { size, crc: crcs.get(name)! }]),
    );
    // Until the file is replaced, it contains the earlier media.
    mediaInFile.set(target, { ...mediaInFile.get(target), ...contents });
    // The program may be killed while the library still copies films from the project file. `noteFile` stores how to
    // find these films at the next start. Call it before the file is replaced, and again for the new file before the
    // user is told that the project is saved.
    await App.Projects?.noteFile?.();
    await write(target, built, filesBefore, box).catch(blameTarget);
    mediaInFile.set(target, contents);
    await App.Projects?.noteFile?.();
    succeed(built, target, name);
    return true;
  }
  const given = await util.download(built.blob, name);
  if (given) succeed(built, null, given.name, placeText(given));
  return Boolean(given);
}

/** Call this after a project was saved to a file. `absent`: the media that the file lacks. */
export function tellAbsent(absent: readonly { name: string }[], isOpen = true): void {
  const hint = `Hãy ${isOpen ? "" : "mở dự án, "}chọn Tệp → Liên kết lại media thiếu, rồi lưu lại.`;
  if (absent.length) UI.toast(`Trong tệp chưa có ${namesOf(absent)}. ${hint}`, "warn");
}

function succeed(built: BuiltPackage, target: ProjectTarget | null, name: string, place = ""): void {
  const { revision } = built;
  // The project stays marked as changed if the user has edited it while the file was written.
  if (App.state.revision === revision) App.markDirty(false);
  const content = `${util.fmtBytes(built.blob.size)}, ${built.mediaEntries.length} media`;
  UI.toast(`Đã lưu ${name} (${content})${place}`);
  tellAbsent(Media.list().filter(({ missing }) => missing));
  App.emit("project:saved", { target, name, revision });
}

/** Tries to save once. "again": the old file can't be written, so the user has to choose another one. */
async function attempt(asNew: boolean, retry: boolean, box: ProgressBox): Promise<boolean | "again"> {
  let old: ProjectTarget | null = null;
  let chosen: Awaited<ReturnType<typeof chooseTarget>> = null;
  try {
    box.set(0, "Kiểm tra media...");
    await requireMedia();
    // Writing a large file takes long, so the library stores the newest changes first: nothing is lost if the program
    // ends meanwhile. If another window has changed the same project, this window goes on with a copy, which has no
    // file yet.
    await storeFirst();
    await keepRemovedMedia(({ name }) => box.set(0, `Giữ lại "${name}" để còn hoàn tác được...`));
    old = asNew ? null : await lastTarget(box);
    chosen = old ? { target: old, name: old.name } : await chooseTarget(box);
    if (!chosen || !(await untilReplaceable(chosen.target, box))) return false;
    // When the user chooses an existing file for saving, the browser empties it at once. If media were read from this
    // file, look for other copies of them.
    if (!old) await requireMedia(true);
    return await buildAndWrite(chosen.target, chosen.name, box);
  } catch (error) {
    const cause = isMediaError(error) ? error : await causeOf(error);
    if (!old && chosen?.target) await removeEmpty(chosen.target);
    if (old && !retry && cause instanceof TargetError) {
      giveUp(old);
      UI.toast(`Không ghi được vào tệp cũ (${reasonOf(cause)}) — hãy chọn nơi lưu mới.`, "warn");
      return "again";
    }
    UI.toast(`Không lưu được dự án: ${reasonOf(cause)}`, "error");
    return false;
  }
}

const REFUSED = "trình duyệt chưa được phép ghi. Lưu lại để trả lời lần nữa, hoặc chọn Tệp → Lưu thành...";

/**
 * Decides whether the project is saved, and whether the user must choose a new file (`asNew`). Asks for permission to
 * use the project's file. If another program has changed this file since the last save, asks the user whether to
 * overwrite it, choose another one or cancel.
 *
 * `isAlreadyAsking`: the browser is already asking for permission.
 */
async function decide(asNew: boolean, isAlreadyAsking: boolean): Promise<{ asNew: boolean } | null> {
  const { handle } = ProjectFile;
  // Ask for permission to use the project's previous file even if the user wants to choose a new one (`asNew`). Without
  // permission, the page can't check whether another program has changed the previous file, and the dialog for saving
  // doesn't propose it.
  const previousFile = handle ?? (await App.Projects?.lastFile?.());
  const mustAsk = previousFile && seenOf(previousFile) && !isAlreadyAsking;
  const mayWrite = !mustAsk || (await withNotice(previousFile.name, allowWriting(previousFile)));
  // While the browser was asking for permission, the program may have found that the project's file is damaged. The
  // user must then choose another file.
  if (asNew || !handle || ProjectFile.handle !== handle) return { asNew: true };
  if (!mayWrite) {
    UI.toast(`Chưa lưu vào tệp "${handle.name}": ${REFUSED}`, "warn");
    return null;
  }
  if (!(await changedSince(handle))) return { asNew };
  const answer = await askAboutChangedFile(handle.name);
  return answer === "cancel" ? null : { asNew: answer === "elsewhere" };
}

export const saving = {
  async save(asNew = false, retry = false) {
    // While the browser asks for permission to use the project's file, the user can still save to another file.
    const isAlreadyAsking = isAsking();
    if (ProjectFile.busy() || (isAlreadyAsking && !asNew)) return false;
    const decided = await answerTo(() => decide(asNew, isAlreadyAsking));
    if (!decided || ProjectFile.busy()) return false;
    const run = (box: ProgressBox) => attempt(decided.asNew, retry, box);
    const saved = await during("save", "Đang lưu dự án...", run, decided.asNew);
    return saved === "again" ? ProjectFile.save(true, true) : saved;
  },
} satisfies Partial<typeof ProjectFile>;
