/** Commands for users without a keyboard: they replace the Delete key and the shortcut for "select all". */
import { App } from "../../../core/app";
import { commands } from "../../../core/registry";
import { timelineAt } from "../../../panels/timeline/focus";
import { placedKeys } from "../../../panels/timeline/keys/places";
import { pickedKind, selectAllSteps } from "../../../shell/commands/targets";
import { Keyboard } from "../../../shell/keyboard/api";
import { UI } from "../../../ui/api";
import type { TouchApi } from "../../../ui/touch";
import { TouchSelect } from "../touch-aids-api";

/** Updates the bar with the keyframe actions after the running command has finished. */
export const refreshSoon = (): void => void setTimeout(() => TouchSelect.updateKeyBar());

/**
 * The plugin's `init` copies these functions into `App.Touch`. They call each other through
 * `selecting` rather than `this`, so they also work when detached.
 */
export const selecting = {
  // Deleting is also possible with nothing picked, if the Delete key would currently clear pixels.
  canDelete: () => pickedKind() !== undefined || Keyboard.resolve("Delete") === "sel.clearPixels",

  deleteSelected() {
    if (!selecting.canDelete()) {
      UI.toast("Chưa chọn gì để xóa", "warn");
      return;
    }
    // Asks what the Delete key means at this moment, so button and key do the same. If the key
    // resolves to no command, `edit.delete` runs.
    App.runCommand(Keyboard.resolve("Delete") ?? "edit.delete");
    App.Timeline?.schedule();
    refreshSoon();
  },

  selectAllKeys() {
    const tl = timelineAt();
    // Without a timeline or with no placed keyframes, the command falls back to selecting layers.
    if (tl && placedKeys(tl).length) App.runCommand("keys.selectAll");
    else selectAllSteps.get("layers")?.run();
    // Sends a copy of the ids, so a listener that changes the list doesn't alter the selection
    // itself.
    App.emit("keys:selected", { ids: [...App.state.selectedKeys] });
    refreshSoon();
  },
} satisfies Partial<TouchApi>;

commands.add({
  id: "select.lockSel",
  label: "Khóa chọn (kéo / bấm trên khung xem không đổi lớp đang chọn)",
  category: "Chỉnh sửa",
  menu: ["edit", 95],
  checked: () => Boolean(App.state.lockSel),
  run() {
    App.state.lockSel = !App.state.lockSel;
    UI.toast(`Khóa chọn: ${App.state.lockSel ? "BẬT" : "TẮT"}`);
    App.Touch?.renderBar?.();
  },
});
