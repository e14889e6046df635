import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Project } from "../../../model/project/api";
import { ProjectFile } from "../../../projects/file/api";
import { startSteps } from "../../../shell/start";
import { UI } from "../../../ui/api";
import { PWA, type TabletAutosave } from "../offline-api";
import { isEmpty, openKept, projectName, timeText } from "./project";

const KEY = "autosave";
const SAVE_DELAY_MS = 4000;
const MIN_INTERVAL_MS = 20_000;

/**
 * Whether the open project is copied automatically. Copies are needed only if the project library is switched off,
 * because the library stores every project itself.
 */
export const isOn = (): boolean =>
  Boolean(App.Touch?.on || PWA.standalone()) &&
  App.Touch?.st?.autosave !== false &&
  !PWA.disableLegacyAutosave &&
  !App.Projects?.enabled();

/** Whether to make an automatic backup copy of the open project now. Only projects with unsaved changes need one. */
export const isDue = (): boolean => isOn() && App.state.dirty && !isEmpty();

let running = false;
/** The time of `performance.now()` when the last automatic copy was made. */
let copiedAt = Number.NEGATIVE_INFINITY;
let timer: ReturnType<typeof setTimeout> | undefined;

function schedule(): void {
  if (!isOn() || !App.state.dirty) return;
  clearTimeout(timer);
  timer = setTimeout(run, Math.max(SAVE_DELAY_MS, copiedAt + MIN_INTERVAL_MS - performance.now()));
}

function run(): void {
  if (ProjectFile.turn() === "later") schedule();
  else if (isDue()) void PWA.autosaveNow();
}

async function keep(key = KEY): Promise<TabletAutosave> {
  const { blob } = await ProjectFile.buildPackage();
  const layers = Project.allLayers().length;
  const record = { blob, name: projectName(), time: Date.now(), ver: App.version, layers };
  await PWA.db.put(key, record);
  return record;
}

export const autosaving = {
  lastAuto: 0,

  async autosaveNow(key?: string) {
    if (running || ProjectFile.turn() === "no") return false;
    running = true;
    try {
      const record = await keep(key);
      PWA.lastAuto = record.time;
      copiedAt = performance.now();
      if (!key && App.Touch?.status) {
        App.Touch._statusText = true;
        App.Touch.status(`Đã tự lưu ${new Date(record.time).toTimeString().slice(0, 5)}`);
      }
      App.emit("autosave:done", record);
      return true;
    } catch (error) {
      console.warn("[Tự lưu]", error);
      return false;
    } finally {
      running = false;
    }
  },

  async restoreAutosave(key = KEY) {
    const record = (await PWA.db.get(key)) as TabletAutosave | undefined;
    if (!record?.blob) {
      UI.toast("Không có bản tự lưu", "warn");
      return false;
    }
    if (!(await openKept(record.blob, record.name || "tu-luu.svl"))) return false;
    App.markDirty(true);
    UI.toast(`Đã khôi phục dự án tự lưu lúc ${timeText(record.time)}`);
    return true;
  },
};

App.on("history:changed", schedule);
App.on("dirty:changed", schedule);
document.addEventListener("visibilitychange", () => {
  if (document.hidden && isDue()) void PWA.autosaveNow();
});

function ask({ name, time, blob }: TabletAutosave): Promise<void> {
  const text = `Có bản TỰ LƯU của dự án "${name}" lúc ${timeText(time)} (${util.fmtBytes(blob.size)}).`;
  const hint = "Bỏ qua thì bản tự lưu vẫn giữ cho tới khi dự án mới được tự lưu đè.";
  return new Promise((resolve) => {
    const restore = async (close: () => void) => {
      close();
      await PWA.restoreAutosave();
    };
    UI.dialog({
      title: "Khôi phục dự án?",
      width: 460,
      content: [util.h("p", { text }), util.h("p", { class: "hint", text: hint })],
      buttons: [{ label: "Bỏ qua" }, { label: "Khôi phục", primary: true, run: restore }],
      onClose: resolve,
    });
  });
}

let asked = false;

/**
 * At startup, offers to restore the project's automatic copy. The crash recovery (`App.AutoSave`) may have stored
 * another copy. If that one is newer, does nothing unless `evenIfOlder` is true.
 */
async function offer(evenIfOlder: boolean): Promise<void> {
  if (asked || !isOn() || !isEmpty()) return;
  const record = (await PWA.db.get(KEY).catch(() => undefined)) as TabletAutosave | undefined;
  const other = evenIfOlder ? null : await App.AutoSave?.get();
  if (!record?.blob || record.time < (other?.at ?? 0)) return;
  asked = true;
  await ask(record);
}

// The crash recovery offers its own copy of the project in step 20. A newer automatic copy is offered before this
// step, an older one afterwards.
startSteps.add({ id: "tablet-autosave", order: 19, run: () => offer(false) });
startSteps.add({ id: "older-tablet-autosave", order: 21, run: () => offer(true) });
