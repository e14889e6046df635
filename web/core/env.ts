import { App } from "./app";

/** What the page runs in; no module decides by the page's address. */
export interface Env {
  /** Our own desktop window with its bridge of native calls, a web address, or a plain file. */
  kind: "desktop" | "web" | "file";
  /** The browser offers its own file pickers. */
  pickers: boolean;
}

declare module "./app" {
  interface Namespaces {
    env: Env;
  }
}

function detect(): Env {
  const page = globalThis as { svlNative?: unknown; showOpenFilePicker?: unknown; location?: Location };
  const kind = page.svlNative ? "desktop" : page.location?.protocol === "file:" ? "file" : "web";
  return { kind, pickers: typeof page.showOpenFilePicker === "function" };
}

export const env = detect();
App.env = env;
