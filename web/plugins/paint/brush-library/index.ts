/**
 * The user's brush presets. They are stored on this computer. Each project also contains copies of the presets that
 * were used in it, and the user can export presets as files.
 */

import { App } from "../../../core/app";
import type { MenuPlace } from "../../../core/defs";
import { reasonOf } from "../../../core/reasons";
import { commands } from "../../../core/registry";
import { documentSections } from "../../../model/project/api";
import { Brush } from "../../../tools/brush/api";
import { UI } from "../../../ui/api";
import { BrushLib } from "../brush-library-api";
import { exchanging } from "./exchange";
import { presets, toSaved } from "./presets";
import { flush, restoreLibrary } from "./store";

Object.assign(BrushLib, presets, exchanging, { flush });
restoreLibrary();

/**
 * When a stroke uses a brush preset, the project keeps a copy of the preset. The copy is taken from the library, so
 * it doesn't contain changes that the user hasn't saved.
 */
App.on("brush:stroke", ({ kind, box }) => {
  const id = Brush.activeId[kind];
  const preset = box && !BrushLib.used[id] ? BrushLib.get(id) : null;
  if (preset) BrushLib.used[id] = toSaved(preset);
});

documentSections.add({
  id: "brushes",
  save: BrushLib.projectExport,
  load: (list) => void BrushLib.projectImport(list),
  merge(list) {
    const { used } = BrushLib;
    BrushLib.projectImport(list);
    BrushLib.used = { ...BrushLib.used, ...used };
  },
});

async function chooseFile(): Promise<void> {
  const [file] = await App.pickFiles("file-import-brush", ".vqbrush,.json,application/json", false);
  if (!file) return;
  try {
    UI.toast(`Đã nhập ${await BrushLib.importFile(file)} preset cọ`);
  } catch (error) {
    UI.toast(reasonOf(error), "warn");
  }
}

const command = (id: string, label: string, run: () => unknown, menu?: MenuPlace) =>
  commands.add({ id: `brush.${id}`, label, category: "Công cụ", run, menu });

command("panel", 'Bảng "Cọ vẽ" (preset, đầu cọ, làm mượt...)', () => UI.revealPanel("brush"), ["window", 14]);
command("export", "Xuất tất cả preset cọ (.vqbrush)...", () => BrushLib.exportFile());
command("import", "Nhập preset cọ (.vqbrush)...", chooseFile);
