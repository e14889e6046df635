/**
 * The only place that fixes the load order: what shows a failing load, core, then the folders in the order of ARCHITECTURE.md,
 * and last the start-up. Features load by themselves: deleting a feature's folder removes it.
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
    /** For plugins and the console. */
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
