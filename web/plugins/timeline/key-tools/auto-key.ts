import { App } from "../../../core/app";
import { stored } from "../../../core/stored";

const KEY = "svl.autokey";

App.state.autoKey = stored.read(KEY) === 1;

export function setAutoKey(on: boolean): void {
  App.state.autoKey = Boolean(on);
  stored.write(KEY, on ? 1 : 0);
  App.emit("autokey:changed", { on: App.state.autoKey });
  // Toolbars show whether the command is active, so they must be updated.
  App.emit("registry:changed", { kind: "command", id: "anim.autoKey" });
}
