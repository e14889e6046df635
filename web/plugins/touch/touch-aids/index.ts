/**
 * Replacements for what a touch screen lacks: tooltips, context menus, selecting keyframes without a keyboard. Also
 * contains the settings of touch mode.
 */
import { App } from "../../../core/app";
import { commands, plugins } from "../../../core/registry";
import { TouchSelect } from "../touch-aids-api";
import { updateKeyBar, watchMarks } from "./key-bar";
import "./key-hold";
import { selecting } from "./selection";
import { settingsDialog } from "./settings-dialog";
import { showTip } from "./tips";
import "./touch-aids.css";

TouchSelect.updateKeyBar = updateKeyBar;

plugins.add({
  id: "touch-aids",
  name: "Trợ giúp cảm ứng",
  description: "Chú thích khi nhấn giữ, chọn và sửa keyframe bằng ngón tay, cài đặt chế độ iPad.",
  init() {
    if (!App.Touch) return;
    Object.assign(App.Touch, selecting, { showTip, settingsDialog });
    commands.add({
      id: "view.ipadSettings",
      label: "Cài đặt chế độ iPad...",
      category: "Xem",
      menu: ["view", 91],
      run: settingsDialog,
    });
    watchMarks();
  },
});
