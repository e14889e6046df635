/**
 * The library lies in the browser's storage, which may be damaged or thrown away, and then shows as an empty one. The
 * desktop window therefore keeps a copy of each recent project, without its media, and offers those that are missing.
 */
import { App } from "../../core/app";
import { reasonOf } from "../../core/reasons";
import { startSteps } from "../../shell/start";
import { openZip, readDocument } from "../file/read";
import { someOf } from "../file/sources";
import { offer } from "./question";

type Kept = NonNullable<NonNullable<typeof svlNative>["kept"]>;

/** A project is copied soon after it was opened and changed, and then seldom. */
const SOON = 5000;
const SELDOM = 300_000;

let timer: ReturnType<typeof setTimeout> | undefined;
let last = { id: "", at: 0 };

function schedule(kept: Kept, id: string): void {
  if (timer) return;
  const wait = id === last.id ? last.at + SELDOM - Date.now() : 0;
  const run = () => {
    timer = undefined;
    copy(kept).catch((error) => console.warn("[Bản sao dự án]", error));
  };
  timer = setTimeout(run, Math.max(SOON, wait));
}

async function copy(kept: Kept): Promise<void> {
  const { ProjectFile, Projects, Media } = App;
  const id = Projects.current;
  if (!id) return;
  if (ProjectFile.turn() !== "yes") return schedule(kept, "");
  const without = new Set(Media.list().map((item) => item.id));
  const { blob } = await ProjectFile.buildPackage(undefined, { without });
  // Meanwhile another project may have been opened.
  if (Projects.current !== id) return;
  last = { id, at: Date.now() };
  await kept.write(id, blob);
}

interface Found {
  id: string;
  at: number;
  file: File;
  name: string;
  layers: number;
}

/** The copies whose projects the library doesn't know. */
async function findLost(kept: Kept): Promise<Found[]> {
  const known = new Set((await App.Projects.list()).map(({ id }) => id));
  const found: Found[] = [];
  for (const { id, at } of await kept.list()) {
    if (known.has(id)) continue;
    try {
      const file = await kept.read(id);
      const { comp, layers } = await readDocument(await openZip(file));
      found.push({ id, at, file, name: comp.name, layers: layers.length });
    } catch (error) {
      console.warn("[Bản sao dự án]", id, error);
    }
  }
  return found;
}

const HINT = "Khôi phục đưa các dự án này về thư viện; tệp phim, ảnh và âm thanh cần được liên kết lại.";
const PRICE = "Bỏ qua sẽ xóa các bản sao.";

async function offerLost(kept: Kept): Promise<void> {
  if (!App.Projects.enabled()) return;
  const lost = await findLost(kept);
  if (!lost.length) return;
  const names = someOf(lost.map(({ name, at }) => `«${name}» (${new Date(at).toLocaleString("vi-VN")})`));
  const text = `Thư viện dự án bị mất ${lost.length} dự án mà Kivrel còn giữ bản sao.`;
  const answer = await offer(text, `${names}.`, `${HINT} ${PRICE}`);
  if (answer === "discard") await Promise.all(lost.map(({ id }) => kept.forget(id)));
  if (answer !== "restore") return;
  try {
    for (const { id, at, file, name, layers } of lost)
      await App.Projects.takeIn(file, { id, name, layers, modified: at });
    App.UI.toast(`Đã khôi phục ${lost.length} dự án`, "ok");
  } catch (error) {
    App.UI.toast(`Không khôi phục được: ${reasonOf(error)}`, "error");
  }
  await App.Projects.refresh();
}

const kept = globalThis.svlNative?.kept;
if (kept) {
  App.on("projects:saved", ({ id }) => schedule(kept, id));
  App.on("projects:removed", ({ id }) => void kept.forget(id));
  startSteps.add({ id: "kept-projects", order: 15, run: () => offerLost(kept) });
}
