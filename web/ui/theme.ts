import { App } from "../core/app";

declare module "../core/events" {
  interface Events {
    /**
     * The user has turned a contrast theme of the system on or off, or has chosen another one. Styles follow by
     * themselves; pictures that contain colours of the interface must be drawn again.
     */
    "theme:changed": undefined;
  }
}

if (typeof matchMedia !== "undefined")
  for (const query of ["(forced-colors: active)", "(prefers-color-scheme: dark)"])
    matchMedia(query).addEventListener("change", () => App.emit("theme:changed"));
