/*
 * Asks the browser whether the library can be used, how full its storage is and whether the data
 * is kept permanently. Missing or failing storage functions yield 0 or false instead of an error.
 */
import type { ProjectsApi } from "../../core/ports";
import { keys } from "./keys";

/** What the browser has to say about storing. */
export const browser = {
  enabled: () => typeof indexedDB !== "undefined" && keys.get("off") !== "1" && !navigator.webdriver,

  async askPersist() {
    if (!navigator.storage?.persist || keys.get("persist") === "1") return;
    // Only a granted request is remembered, so after a refusal the next call asks again.
    if (await navigator.storage.persist().catch(() => false)) keys.set("persist", "1");
  },

  async storage() {
    const { storage } = navigator;
    const figures = await storage?.estimate?.().catch(() => undefined);
    const persisted = await storage?.persisted?.().catch(() => false);
    return { usage: figures?.usage ?? 0, quota: figures?.quota ?? 0, persisted: persisted ?? false };
  },
} satisfies Partial<ProjectsApi>;
