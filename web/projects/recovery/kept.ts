/**
 * Offers to restore lost projects from backup files. Earlier versions of the desktop program stored projects in the
 * browser's storage, which the browser may delete. They also wrote backup files of recent projects, without the
 * media.
 */

import { App } from "../../core/app";
import { reasonOf } from "../../core/reasons";
import { someOf } from "../../core/text";
import { startSteps } from "../../shell/start";
import { UI } from "../../ui/api";
import { openZip, readDocument } from "../file/read";
import { projectStorage } from "../store/shelf";
import { offer } from "./question";

type Kept = NonNullable<NonNullable<typeof svlNative>["kept"]>;

interface Found {
  id: string;
  at: number;
  file: File;
  name: string;
  layers: number;
}

/** Returns the backup files whose projects are missing in the project library. */
async function findLost(backups: Kept): Promise<Found[]> {
  // `listAll` throws an error if a part of the library can't be read. Don't use `Projects.list` here: it returns an
  // empty list in this case, and every project would seem to be lost.
  const storedIds = new Set((await (projectStorage.listAll ?? projectStorage.list)()).map(({ id }) => id));
  const found: Found[] = [];
  for (const { id, at } of await backups.list()) {
    if (storedIds.has(id)) continue;
    try {
      const file = await backups.read(id);
      const { comp, layers } = (await readDocument(file, await openZip(file))).json;
      found.push({ id, at, file, name: comp.name, layers: layers.length });
    } catch (error) {
      console.warn("[Bản sao dự án]", id, error);
    }
  }
  return found;
}

const HINT = "Khôi phục đưa các dự án này về thư viện; tệp phim, ảnh và âm thanh cần được liên kết lại.";
const DISCARD_WARNING = "Bỏ qua sẽ xóa các bản sao.";

async function offerLost(backups: Kept): Promise<void> {
  if (!App.Projects.enabled()) return;
  const lost = await findLost(backups);
  if (!lost.length) return;
  const names = someOf(lost.map(({ name, at }) => `«${name}» (${new Date(at).toLocaleString("vi-VN")})`));
  const text = `Thư viện dự án bị mất ${lost.length} dự án mà Kivrel còn giữ bản sao.`;
  const answer = await offer(text, `${names}.`, `${HINT} ${DISCARD_WARNING}`);
  if (answer === "discard") await Promise.all(lost.map(({ id }) => backups.forget(id)));
  if (answer !== "restore") return;
  try {
    for (const { id, at, file, name, layers } of lost)
      await App.Projects.takeIn(file, { id, name, layers, modified: at });
    UI.toast(`Đã khôi phục ${lost.length} dự án`, "ok");
  } catch (error) {
    UI.toast(`Không khôi phục được: ${reasonOf(error)}`, "error");
  }
  await App.Projects.refresh();
}

const kept = globalThis.svlNative?.kept;
if (kept) {
  App.on("projects:removed", ({ id }) => void kept.forget(id));
  startSteps.add({ id: "kept-projects", order: 15, run: () => offerLost(kept) });
}
