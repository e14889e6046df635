import { App } from "../../core/app";
import { stored } from "../../core/stored";
import { util } from "../../core/util";
import type { SnapApi, SnapState } from "./api";

const STORAGE_KEY = "svl.snap";

const before = stored.read(STORAGE_KEY);
let state: SnapState = before === 0 || before === 2 ? before : 1;

/** The snapping mode that all timelines share. */
export const Snap: SnapApi = {
  NAMES: ["Tắt", "Dính", "Hút dính"],

  state: () => state,

  set(value) {
    state = util.clamp(Math.trunc(Number(value)) || 0, 0, 2) as SnapState;
    stored.write(STORAGE_KEY, state);
    App.emit("timeline:snap", { on: state > 0, state });
    // Toolbars and menus show the snapping mode as the state of this command, so tell them to update it.
    App.emit("registry:changed", { kind: "command", id: "timeline.snap" });
  },

  cycle() {
    Snap.set((state + 1) % 3);
    return state;
  },

  magnetic: () => state === 2,
};
App.Snap = Snap;
