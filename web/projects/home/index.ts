/** The home screen with all projects. It covers the editor at the start and whenever the user returns to it. */

import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import { commands } from "../../core/registry";
import { Engine } from "../../engine/playback/api";
import { startSteps } from "../../shell/start";
import { UI } from "../../ui/api";
import { pushModal } from "../../ui/modal";
import "./api";
import { Projects } from "../store/api";
import { resume } from "../store/keys";
import { withProgress } from "../store/patience";
import { isEmpty, session } from "../store/session";
import { untilPictureLoaded } from "../store/thumb";
import { newCard, projectCard } from "./card";
import { buildScreen, canGoBack, openFile, type Screen } from "./screen";
import { countText, nearlyFull, storageText } from "./texts";

let screen: Screen | undefined;
/**
 * Set while the home screen is visible. This function removes the home screen from the list of open dialogs, which
 * receive all keys instead of the editor.
 */
let closeModal: (() => void) | undefined;

function show({ el, close }: Screen): void {
  close.style.visibility = canGoBack() ? "visible" : "hidden";
  el.hidden = false;
  document.body.classList.add("pm-open");
  closeModal ??= pushModal({
    el,
    escape: () => canGoBack() && Projects.hideHome(),
    shortcuts: { "project.open": openFile },
  });
}

/**
 * Stores the open project before the home screen appears. Saves again if the thumbnail in the list of projects is
 * older than the project.
 */
async function storeWithThumbnail(): Promise<void> {
  await untilPictureLoaded();
  await Projects.saveDocument(session.isThumbnailOutdated);
}

const home = {
  async showHome() {
    if (!Projects.enabled()) {
      UI.toast("Thư viện dự án không dùng được trên trình duyệt này", "warn");
      return;
    }
    Engine.pause();
    if (canGoBack()) await withProgress("Đang lưu dự án...", storeWithThumbnail());
    screen ??= buildScreen();
    show(screen);
    await Projects.refresh();
    if (!App.Touch?.on) screen.grid.querySelector<HTMLElement>(".pm-card")?.focus();
  },

  hideHome() {
    if (screen) screen.el.hidden = true;
    document.body.classList.remove("pm-open");
    closeModal?.();
    closeModal = undefined;
  },

  homeOpen: () => Boolean(screen && !screen.el.hidden),

  async refresh() {
    if (!screen) return;
    const { el, grid, count, foot } = screen;
    const figures = Projects.storage();
    const list = await Projects.list();
    el.classList.toggle("empty", !list.length);
    grid.replaceChildren(newCard(), ...list.map(projectCard));
    count.textContent = countText(list.length, session.unreadable, session.damaged);
    const storage = await figures;
    // Right after its start, the browser may report 0 bytes of used storage. In fact, the projects already use the
    // sum of their sizes.
    const known = list.reduce((sum, { size }) => sum + size, 0);
    storage.usage = Math.max(storage.usage, known);
    foot.textContent = storageText(storage, Boolean(App.Touch?.on));
    foot.classList.toggle("warn", nearlyFull(storage));
  },

  async back() {
    if (!Projects.homeOpen()) await Projects.showHome();
  },
} satisfies Partial<ProjectsApi>;
Object.assign(Projects, home);

/**
 * Returns the id of the project to open at the start: from the page's address, or the one that was open before a
 * reload.
 */
function resumeId(): string | null {
  const kept = resume.take();
  return /[?&#]project=(\w+)/.exec(location.href)?.[1] ?? kept;
}

async function decide(): Promise<void> {
  document.body.classList.toggle("pm-on", Projects.enabled());
  if (!Projects.enabled()) return;
  if (App.PWA) App.PWA.disableLegacyAutosave = true;
  await Projects.migrate();
  const id = resumeId();
  const found = id ? await Projects.get(id).catch(() => undefined) : undefined;
  const opened = found && (await Projects.open(found.id));
  if (!opened && (id || isEmpty())) await Projects.showHome();
}

startSteps.add({ id: "project-library", order: 10, run: decide });

commands.add({
  id: "project.home",
  menu: ["file", 5],
  label: "Về màn hình dự án",
  shortcut: "Ctrl+Shift+H",
  category: "Tệp",
  icon: "open",
  run: () => Projects.showHome(),
});
