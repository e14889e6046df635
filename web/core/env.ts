import { App } from "./app";

/** The environment of the page. Modules ask this object and never look at the page's address. */
export interface Env {
  /**
   * "desktop": the program's own window with its native calls. "web": a web server. "file": a file opened in a
   * browser.
   */
  kind: "desktop" | "web" | "file";
  /** Whether the browser offers its own file pickers. */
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
