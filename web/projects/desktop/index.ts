/**
 * Features that need the desktop window: opening project files that the operating system passes on, and window
 * commands.
 */

import { App } from "../../core/app";
import { reasonOf } from "../../core/reasons";
import { commands } from "../../core/registry";
import { takingTurns } from "../../core/turns";
import { holdsBack, leaveReason } from "../../shell/leave";
import { startSteps } from "../../shell/start";
import { UI } from "../../ui/api";
import { changedSince } from "../file/on-disk";
import { nativeTarget } from "../file/target";
import { copyingReason, pendingText } from "../store/copying-notice";

type Bridge = NonNullable<typeof svlNative>;

export interface NativeAppApi {
  /** Opens a project file from the disk. Failures are shown to the user, not thrown. */
  openPath(path: string): Promise<boolean>;
  info: Bridge["info"] | null;
}

declare module "../../core/app" {
  interface Namespaces {
    /** Set only when the page runs inside the desktop window. */
    NativeApp?: NativeAppApi;
    isNativeApp?: boolean;
  }
}

const QUESTION = "Dự án hiện tại có thay đổi chưa lưu. Vẫn mở dự án khác?";
const RETRY_MS = 500;

/** Whether this file is the open project and no other program has changed the file in the meantime. */
async function isOpen(path: string): Promise<boolean> {
  const { handle } = App.ProjectFile;
  return Boolean(handle && "native" in handle && handle.path === path && !(await changedSince(handle)));
}

async function open(bridge: Bridge, path: string, name: string): Promise<boolean> {
  if (await isOpen(path)) {
    App.Projects.hideHome();
    return true;
  }
  // Media are read directly from the project file, because a large project wouldn't fit into memory.
  const onDisk = await bridge.fileAt(path);
  const { lastModified } = onDisk;
  const file = new File([onDisk], name, { type: "application/x-svl", lastModified });
  if (!(await App.Projects.putAway(QUESTION, "Mở"))) return false;
  if (!(await App.ProjectFile.openFile(file, nativeTarget(path)))) return false;
  App.Projects.hideHome();
  return true;
}

function follow(bridge: Bridge): void {
  const { NativeApp } = App;
  const inTurn = takingTurns();
  /** Opens the file as soon as no export, save or open is running. Until then, `turn` returns "no". */
  const openInTurn = (path: string) =>
    inTurn(async () => {
      while (App.ProjectFile.turn() === "no") await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
      await NativeApp?.openPath(path);
    });
  bridge.onOpenFile(openInTurn);
  startSteps.add({
    id: "desktop-files",
    order: 30,
    run: async () => {
      for (const path of (await bridge.pendingFiles?.()) ?? []) await openInTurn(path);
    },
  });
  const store = async () => {
    await App.Projects.save();
    return !holdsBack();
  };
  bridge.onLeave?.(store, pendingText, async () => leaveReason() ?? copyingReason());
}

function addCommands(bridge: Bridge): void {
  const add = (
    id: string,
    label: string,
    category: string,
    menu: string,
    order: number,
    run: () => unknown,
  ) => {
    commands.add({ id, label, category, menu: [menu, order], run });
  };
  const { fullscreen, reload, devtools } = bridge;
  if (fullscreen) add("native.fullscreen", "Toàn màn hình (F11)", "Cửa sổ", "window", 90, () => fullscreen());
  const storeAndReload = async () => {
    await App.Projects.saveDocument().catch(() => {});
    await reload();
  };
  add("native.reload", "Tải lại ứng dụng", "Trợ giúp", "help", 90, storeAndReload);
  if (devtools) add("native.devtools", "Công cụ nhà phát triển", "Trợ giúp", "help", 91, () => devtools());
}

if (globalThis.svlNative) {
  const bridge = globalThis.svlNative;
  App.isNativeApp = true;
  App.NativeApp = {
    info: bridge.info ?? null,
    async openPath(path) {
      if (!path) return false;
      const name = path.split(/[\\/]/).pop() ?? path;
      try {
        return await open(bridge, path, name);
      } catch (error) {
        UI.toast(`Không mở được ${name}: ${reasonOf(error)}`, "error");
        return false;
      }
    },
  };
  follow(bridge);
  addCommands(bridge);
}
