import { App } from "../../core/app";

const KEY = "svl.autokey";

function stored(): boolean {
  try {
    return localStorage.getItem(KEY) === "1";
  } catch {
    return false;
  }
}

App.state.autoKey = stored();

export function setAutoKey(on: boolean): void {
  App.state.autoKey = Boolean(on);
  try {
    localStorage.setItem(KEY, on ? "1" : "0");
  } catch {
    // Without a store the choice lasts until the page is left.
  }
  App.emit("autokey:changed", { on: App.state.autoKey });
  // Toolbars show the state on the command.
  App.emit("registry:changed", { kind: "command", id: "anim.autoKey" });
}
