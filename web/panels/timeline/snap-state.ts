import { App } from "../../core/app";
import { util } from "../../core/util";
import type { SnapApi, SnapState } from "./api";

const KEY = "svl.snap";

function stored(): SnapState {
  try {
    const text = localStorage.getItem(KEY);
    return text === "0" ? 0 : text === "2" ? 2 : 1;
  } catch {
    return 1;
  }
}

let state = stored();

/** The snapping state: one for all timelines. */
export const Snap: SnapApi = {
  NAMES: ["Tắt", "Dính", "Hút dính"],

  state: () => state,

  set(value) {
    state = util.clamp(Math.trunc(Number(value)) || 0, 0, 2) as SnapState;
    try {
      localStorage.setItem(KEY, String(state));
    } catch {
      // Without a store the choice lasts until the page is left.
    }
    App.emit("timeline:snap", { on: state > 0, state });
    // Toolbars and menus show the state on the command.
    App.emit("registry:changed", { kind: "command", id: "timeline.snap" });
  },

  cycle() {
    Snap.set((state + 1) % 3);
    return state;
  },

  magnetic: () => state === 2,
};
App.Snap = Snap;
