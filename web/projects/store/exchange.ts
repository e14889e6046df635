import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import { reasonOf } from "../../core/reasons";
import type { MediaItem } from "../../core/records";
import { util } from "../../core/util";
import { Media } from "../../engine/media/api";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import { offerLost } from "../file/relink";
import { Projects } from "./api";
import { keys, resume } from "./keys";
import { linkCopies } from "./media";
import { storedProject } from "./package";
import { isStored, pendingFiles } from "./pending";
import { attach, exchange, inTurn, isEmpty, isWritten, session } from "./session";
import { mediaIdOf } from "./store";

const UNSAVED = "Dự án hiện tại có thay đổi chưa lưu.";

export async function startEmpty(): Promise<void> {
  await exchange(() => Project.newProject());
  attach(null, true);
  keys.remove("last");
  resume.keep(null);
}

type Stored = Awaited<ReturnType<typeof storedProject>>;

/**
 * Offers to relink media that the document names but the library has lost. Media that were already missing before, or
 * are still being copied, are left out.
 */
function tellLost({ meta, files }: Stored): void {
  const beingCopied = pendingFiles(meta.id).flatMap(({ key, fault }) => (fault ? [] : mediaIdOf(key)));
  const isLost = ({ id, missing }: MediaItem) => missing && meta.assets?.[id] && !beingCopied.includes(id);
  if (files) offerLost(Media.list().filter(isLost));
}

async function load(stored: Stored): Promise<boolean> {
  const { meta, blob, files } = stored;
  const file = new File([blob], `${util.safeName(meta.name)}.svl`, { type: "application/x-svl" });
  return exchange(async () => {
    if (!(await App.ProjectFile.openFile(file, null, files))) return false;
    attach(meta, true);
    // The library may have finished copying some of the project's films while the project was opened. These films
    // still count as missing, so link them to the library's copies now.
    await linkCopies(Media.list().filter(({ id, missing }) => missing && meta.assets?.[id]));
    tellLost(stored);
    return true;
  });
}

async function open(id: string): Promise<boolean> {
  if (id !== Projects.current || isEmpty()) {
    await Projects.saveDocument();
    const stored = await storedProject(id);
    // Stores the open project again right before it is replaced: the user may have changed it while the other project
    // was read.
    if (!(await Projects.putAway(`${UNSAVED} Vẫn mở dự án khác?`, "Mở"))) return false;
    if (!(await load(stored))) return false;
    // The library may still be copying films of the project, which then counts as changed (`isStored` is false). But if
    // its document is stored already (`isWritten`), this needn't be written again.
    const isDocumentStored = isWritten();
    App.markDirty(!isStored());
    if (isDocumentStored) session.savedRevision = App.state.revision;
    // This project is still stored as one package. Saving it stores its document and media separately.
    if (stored.meta.kind === "pkg") await Projects.save(true);
  }
  Projects.hideHome();
  return true;
}

/** Functions that replace the open project by another one. They store the open project in the library first. */
export const exchanging = {
  open(id) {
    return inTurn(async () => {
      try {
        return await open(id);
      } catch (error) {
        UI.toast(`Không mở được dự án: ${reasonOf(error)}`, "error");
        return false;
      }
    });
  },

  create() {
    return inTurn(async () => {
      if (!(await Projects.putAway(`${UNSAVED} Tạo dự án mới?`, "Tạo mới"))) return false;
      await startEmpty();
      Projects.hideHome();
      return true;
    });
  },
} satisfies Partial<ProjectsApi>;
