import { App } from "../../../core/app";
import { stored } from "../../../core/stored";
import { util } from "../../../core/util";
import type { RippleApi, RippleMode } from "../../../model/tracks/ripple";
import { Snap } from "../../../panels/timeline/snap-state";

const KEY = "svl.ripple";

const modeOf = (value: unknown) => util.clamp(Math.trunc(Number(value)) || 0, 0, 2) as RippleMode;

let mode = modeOf(stored.read(KEY));

const closeOnly = () => mode === 0 && Snap.magnetic();

/**
 * Ripple editing: whether an edit also moves the following clips, on the edited row or on all rows. This setting
 * applies to all projects.
 */
export const modes = {
  NAMES: ["Tắt", "1 hàng", "Tất cả hàng"],

  mode: () => mode,

  setMode(value) {
    mode = modeOf(value);
    stored.write(KEY, mode);
    App.emit("ripple:changed", { mode });
    // Toolbars and menus show the mode of the command, so they must be updated.
    App.emit("registry:changed", { kind: "command", id: "timeline.ripple" });
  },

  cycle() {
    modes.setMode((mode + 1) % 3);
    return mode;
  },

  closeOnly,

  editMode: () => (closeOnly() ? 1 : mode),
} satisfies Partial<RippleApi>;
