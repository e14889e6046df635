import { App } from "../../../core/app";
import type { CommandDef } from "../../../core/defs";
import { reasonOf } from "../../../core/reasons";
import { commands } from "../../../core/registry";
import { actOnPicked } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import { LayerClip, type LayerClipApi, type PasteOptions } from "../layer-clipboard-api";
import { pasting } from "./paste";
import { taking } from "./take";

const members: LayerClipApi = { ...taking, ...pasting };
Object.assign(LayerClip, members);

const anySelected = () => App.getSelectedLayers().length > 0;

const said = (verb: string, count: number) => {
  if (count) UI.toast(`${verb} ${count} lớp - mở bố cục đích rồi Ctrl+V`);
};

/**
 * Waits for media from another project. Resolves with false if they can't be added, or if another project was opened
 * meanwhile.
 */
async function waitForMedia(coming: Promise<void>): Promise<boolean> {
  const { mark } = App.project;
  try {
    await coming;
  } catch (error) {
    if (mark === App.project.mark) UI.toast(`Không dán được: ${reasonOf(error)}`, "error");
    return false;
  }
  return mark === App.project.mark;
}

async function paste(label: string, ending: string, given: PasteOptions = {}): Promise<void> {
  if (!LayerClip.has()) {
    UI.toast("Chưa sao chép lớp nào", "warn");
    return;
  }
  const { openId } = App.project;
  const options = { time: App.state.time, ...given };
  const coming = LayerClip.bring();
  if (coming && !(await waitForMedia(coming))) return;
  // While media were being added, the user may have opened another composition. Then paste at its playhead.
  if (App.project.openId !== openId) options.time = App.state.time;
  const { length } = App.edit(label, () => LayerClip.paste(options));
  if (length) UI.toast(`Đã dán ${length} lớp${ending}`);
  else UI.toast("Không dán được lớp nào", "warn");
}

const command = (def: CommandDef) =>
  commands.add({ category: "Chỉnh sửa", contexts: ["layer"], priority: 0, ...def });

command({
  id: "layer.copy",
  menu: ["edit", 58],
  label: "Sao chép lớp",
  layerMenu: ["top", 10],
  shortcut: "Ctrl+C",
  enabled: anySelected,
  // An amplitude layer contains the loudness of a sound as keyframes. If the row of these keyframes is selected, they
  // are copied instead of the layer.
  when: () => anySelected() && App.state.selectedProp?.prop !== "ampSlider",
  run: () => said("Đã sao chép", LayerClip.copy()),
  byKey: () => actOnPicked("copy"),
});
command({
  id: "layer.cut",
  menu: ["edit", 57.5, "line"],
  label: "Cắt lớp",
  shortcut: "Ctrl+X",
  enabled: anySelected,
  when: anySelected,
  run: () => said("Đã cắt", LayerClip.cut()),
  byKey: () => actOnPicked("cut"),
});
command({
  id: "layer.paste",
  menu: ["edit", 59],
  label: "Dán lớp tại đầu phát",
  layerMenu: ["top", 20],
  shortcut: "Ctrl+V",
  enabled: () => LayerClip.has(),
  when: () => App.clipKind === "layers" && LayerClip.has(),
  run: () => paste("Dán lớp", ""),
});
command({
  id: "layer.pasteOriginal",
  menu: ["edit", 59.5],
  label: "Dán lớp tại thời điểm gốc",
  layerMenu: ["top", 30],
  shortcut: "Ctrl+Shift+V",
  enabled: () => LayerClip.has(),
  run: () => paste("Dán lớp (thời điểm gốc)", " (giữ thời điểm gốc)", { original: true }),
});
