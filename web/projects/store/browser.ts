import type { ProjectsApi } from "../../core/ports";
import { keys } from "./keys";
import { projectStorage } from "./shelf";

/**
 * The functions of `Projects` that concern the browser's storage: whether projects can be stored, how much space is
 * free, and a request to the browser never to delete the data.
 */
export const browser = {
  enabled: () => typeof indexedDB !== "undefined" && keys.get("off") !== "1" && !navigator.webdriver,

  async askPersist() {
    if (!navigator.storage?.persist || keys.get("persist") === "1") return;
    if (await navigator.storage.persist().catch(() => false)) keys.set("persist", "1");
  },

  storage: () => projectStorage.storage(),
} satisfies Partial<ProjectsApi>;
