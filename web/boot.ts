/**
 * Loads everything in the required order: first the display of loading errors, then the core, the folders as listed
 * in ARCHITECTURE.md, and finally the start-up. Plugins are found automatically, so deleting a plugin's folder
 * removes it.
 */
import "./ui/error-bar";
import "./core/util";
import "./core/env";
import "./ui/error-guard";
import "./ui";
import "./model";
import "./engine";
import "./shell";
import "./layers";
import "./tools";
import "./panels";
import "./exporters";
import "./projects";
import "./plugins";
import { App } from "./core/app";
import { reasonOf } from "./core/reasons";

declare global {
  interface Window {
    /** For plugins and the browser console. */
    App: typeof App;
  }
}

window.App = App;

function boot(): void {
  try {
    App.init();
  } catch (error) {
    console.error("[Boot] Lỗi khởi động:", error);
    const box = document.getElementById("boot-error");
    if (!box) return;
    box.textContent = `Lỗi khởi động: ${reasonOf(error)}`;
    box.hidden = false;
  }
}

if (document.readyState === "loading") document.addEventListener("DOMContentLoaded", boot, { once: true });
else boot();
