import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import { reasonOf } from "../../core/reasons";
import { util } from "../../core/util";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import { Projects } from "./api";
import { keys, resume } from "./keys";
import { giveMedia, packageFor } from "./package";
import { attach, exchange, inTurn, isEmpty } from "./session";

const UNSAVED = "Dự án hiện tại có thay đổi chưa lưu.";

export async function startEmpty(): Promise<void> {
  await exchange(() => Project.newProject());
  attach(null, true);
  keys.remove("last");
  resume.keep(null);
}

type Stored = Awaited<ReturnType<typeof packageFor>>;

async function load({ meta, blob, apart }: Stored): Promise<boolean> {
  const file = new File([blob], `${util.safeName(meta.name)}.svl`, { type: "application/x-svl" });
  return exchange(async () => {
    if (!(await App.ProjectFile.openFile(file))) return false;
    giveMedia(apart);
    attach(meta, true);
    return true;
  });
}

async function open(id: string): Promise<boolean> {
  if (id !== Projects.current || isEmpty()) {
    await Projects.save();
    const stored = await packageFor(id, true);
    // Right before it is replaced, the open project is stored once more: reading the other one took its time.
    if (!(await Projects.putAway(`${UNSAVED} Vẫn mở dự án khác?`, "Mở"))) return false;
    if (!(await load(stored))) return false;
    App.markDirty(false);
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
