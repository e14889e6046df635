import { App } from "../../core/app";
import type { ProjectsApi } from "../../core/ports";
import { Projects } from "./api";
import { keys } from "./keys";

/** Key-value storage of the offline app. */
export interface PwaStore {
  get(key: string): Promise<unknown>;
}

/** The offline app for tablets. */
export interface PwaApi {
  db: PwaStore;
  /** Set once the project library stores the open project. The offline app then stops saving its own copy. */
  disableLegacyAutosave?: boolean;
}

declare module "../../core/app" {
  interface Namespaces {
    PWA?: PwaApi;
  }
}

/** The single project that older tablet versions saved by themselves. */
interface TabletAutosave {
  blob?: Blob;
  name?: string;
  time?: number;
  ver?: string;
  layers?: number;
}

const takeOver = ({ time, ver, layers, name = "" }: TabletAutosave, blob: Blob): Promise<void> =>
  Projects.takeIn(blob, {
    name: `${name.replace(/\.svl$/i, "")} (tự lưu trước 1.15)`,
    modified: time || Date.now(),
    layers: layers ?? 0,
    ver: ver ?? "",
  });

export const migrating = {
  async migrate() {
    // Older versions stored an automatically saved project in the database of `App.PWA`. If `App.PWA` is missing,
    // return without setting "migrated", so that a later start looks for this project again.
    if (!App.PWA || keys.get("migrated") === "1") return 0;
    try {
      const found = (await App.PWA.db.get("autosave")) as TabletAutosave | undefined;
      const blob = found?.blob?.size ? found.blob : undefined;
      if (found && blob) await takeOver(found, blob);
      keys.set("migrated", "1");
      return blob ? 1 : 0;
    } catch (error) {
      console.warn("[Thư viện dự án]", error);
      return 0;
    }
  },
} satisfies Partial<ProjectsApi>;
