import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import type { MediaItem } from "../../core/records";
import { takingTurns } from "../../core/turns";
import { Media } from "../../engine/media/api";
import { areReadable, isWhole } from "../../engine/media/damage";
import { isEndlessPicture } from "../../engine/svg/check";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import { hasFailedLayers } from "../file/sources";
import { Projects } from "./api";
import { pendingFiles } from "./pending";
import { session } from "./session";
import { mediaIdOf, mediaKey } from "./store";
import { copiesOf } from "./stored-files";

/** Runs the searches one after the other, so that a medium isn't linked twice. */
const inTurn = takingTurns();

/**
 * If the original file of a medium can't be read any more, uses the copy in the project library instead, and reloads
 * the medium's clips.
 */
export const linkCopies = (items: readonly MediaItem[]): Promise<void> =>
  inTurn(async () => {
    const isReadable = await areReadable(items.map(({ file }) => file));
    const recovered = await Projects.recoverMedia(items.filter((_, i) => !isReadable[i]).map(({ id }) => id));
    for (const id of recovered) Project.reinitMedia(id);
    if (recovered.length) App.emit("media:changed");
  });

App.on("projects:arrived", async ({ project, keys }) => {
  if (project !== Projects.current) return;
  await linkCopies(keys.flatMap((key) => Media.get(mediaIdOf(key)) ?? []));
  // Some clips may have failed while their file was unreadable, for example because its memory card was removed.
  // `rescueMedia` reloads these clips, but must not disturb a user who is drawing, or a save. `turn` returns "yes" if
  // the user isn't drawing and no save is running.
  //
  // `rescueMedia` reads from every medium, so it only runs if a clip has failed.
  if (App.ProjectFile.turn() === "yes" && hasFailedLayers()) await App.ProjectFile.rescueMedia();
});

async function giveBack(projectId: string, mediaId: string): Promise<boolean> {
  // Don't use the library's copy if the user has linked the medium to another file after the last save, or if the
  // copy isn't complete yet.
  const key = mediaKey(projectId, mediaId);
  if (session.replaced.has(mediaId) || pendingFiles(projectId).some((one) => one.key === key)) return false;
  const record = (await copiesOf(projectId, [key]).catch(() => undefined))?.get(key);
  const item = Media.get(mediaId);
  const size = session.known?.msize?.[key] || record?.blob.size;
  if (!record?.blob.size || record.blob.size !== size || !(await isWhole(record.blob))) return false;
  const type = record.mime || item?.file?.type;
  if (await isEndlessPicture(record.blob, type)) return false;
  if (!item || Projects.current !== projectId) return false;
  Media.rebind(mediaId, record.blob, type);
  return true;
}

export const media = {
  async recoverMedia(ids, quietly = false) {
    const { current } = Projects;
    if (!Projects.enabled() || !current || !ids.length) return [];
    const given = await Promise.all(ids.map((id) => giveBack(current, id)));
    const back = ids.filter((_, i) => given[i]);
    if (back.length && !quietly) {
      const text = `đã lấy lại ${back.length} media từ bản tự lưu trong thư viện.`;
      UI.toast(`Tệp gốc đã bị xoá / di chuyển — ${text}`, "warn");
    }
    return back;
  },
} satisfies Partial<ProjectsApi>;
