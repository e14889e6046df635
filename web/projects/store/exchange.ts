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
import { comingFiles, isStored } from "./copying";
import { keys, resume } from "./keys";
import { linkCopies } from "./media";
import { storedProject } from "./package";
import { attach, exchange, inTurn, isEmpty } from "./session";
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
 * Media that the document has but the library doesn't; those known to be missing have been told of before, and those
 * whose copies are not whole yet may still come.
 */
function tellLost({ meta, files }: Stored): void {
  const copied = comingFiles(meta.id).flatMap(({ key, fault }) => (fault ? [] : mediaIdOf(key)));
  const isLost = ({ id, missing }: MediaItem) => missing && meta.assets?.[id] && !copied.includes(id);
  if (files) offerLost(Media.list().filter(isLost));
}

async function load(stored: Stored): Promise<boolean> {
  const { meta, blob, files } = stored;
  const file = new File([blob], `${util.safeName(meta.name)}.svl`, { type: "application/x-svl" });
  return exchange(async () => {
    if (!(await App.ProjectFile.openFile(file, null, files))) return false;
    attach(meta, true);
    // While the project was being opened, the last of its films may have come.
    await linkCopies(Media.list().filter(({ id, missing }) => missing && meta.assets?.[id]));
    tellLost(stored);
    return true;
  });
}

async function open(id: string): Promise<boolean> {
  if (id !== Projects.current || isEmpty()) {
    await Projects.saveDocument();
    const stored = await storedProject(id);
    // Right before it is replaced, the open project is stored once more: reading the other one took its time.
    if (!(await Projects.putAway(`${UNSAVED} Vẫn mở dự án khác?`, "Mở"))) return false;
    if (!(await load(stored))) return false;
    // A film of it may still be on its way since it was open before.
    App.markDirty(!isStored());
    if (stored.meta.kind === "pkg") await Projects.save(true);
  }
  Projects.hideHome();
  return true;
}

/** The open project is exchanged for another one; what was open is stored before. */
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
