/** The user's own motions: saved with characters, as templates for all characters, and in packs. */
import { App } from "../../../core/app";
import { commands, fileHandlers, plugins } from "../../../core/registry";
import type { OwnMotionsApi } from "../own-motions-api";
import { motionsSection } from "./library-file";
import { packs, slugify } from "./packs";
import { applyChosen, motionList } from "./saved/list";
import { saving } from "./saved/save";
import { selecting } from "./saved/state";
import { selectedMotion } from "./saved/take";
import { applying } from "./saved/use";
import { applying as templates } from "./templates/apply";
import { presetsBox } from "./templates/box";
import { saving as templateSaving } from "./templates/save";
import { CUSTOM_STORE, loadCustomMotions } from "./templates/store";

const members: OwnMotionsApi = {
  selectedMotion,
  ...saving,
  ...applying,
  ...selecting,
  ...templates,
  ...templateSaving,
  ...packs,
  CUSTOM_STORE,
  loadCustomMotions,
  slugify,
};

const category = "Nhân vật";

/**
 * Whether the keyboard focus is in the list, but not in a field or button. Only then does Enter apply the selected
 * motion.
 */
const isListFocused = () => {
  const { activeElement } = document;
  return Boolean(
    activeElement?.closest(".cm-list") && !activeElement.matches("input, textarea, select, button"),
  );
};

commands.add({
  id: "motion.apply",
  label: "Áp chuyển động đang chọn (danh sách Chuyển động trong Thư viện) tại đầu phát",
  category,
  shortcut: "Enter",
  priority: 20,
  when: () => isListFocused() && Boolean(selecting.selMotion()),
  enabled: () => Boolean(selecting.selMotion()),
  run: applyChosen,
});
commands.add({
  id: "char.saveCustomMotion",
  label: "Lưu động tác (mẫu cử động dựng sẵn)...",
  category,
  run: () => templateSaving.saveCustomMotionDialog(),
});
commands.add({
  id: "charlib.importMotionPack",
  label: "Nhập gói động tác (.kivmotion)...",
  category,
  run: () => packs.pickMotionPack(),
});
commands.add({
  id: "charlib.exportMotionPack",
  label: "Xuất gói động tác (.kivmotion)...",
  category,
  run: () => packs.exportMotionPackDialog(),
});

const isPack = ({ name }: File): boolean =>
  /\.(svlmotion|kivmotion)$/i.test(name) ||
  (/\.json$/i.test(name) && /motion|dong-tac|động tác|goi-/i.test(name));

fileHandlers.add({
  id: "svlmotion",
  accept: ".kivmotion,.svlmotion,.json",
  format: "SVLMotionPack",
  test: isPack,
  handle: (file) => packs.importMotionPack(file).then(() => null),
});

// The library panel already exists when this plugin starts, so the plugin adds its functions and sections to the
// panel.
const { CharLib } = App;
if (CharLib) {
  Object.assign(CharLib, members);
  CharLib.cardParts.add({ id: "motions", build: motionList });
  CharLib.boxes.add({ id: "presets", build: presetsBox });
  CharLib.fileSections.add(motionsSection);
  CharLib.fileKinds.add({ id: "motion-pack", test: isPack, take: (file) => packs.importMotionPack(file) });
}

plugins.add({
  id: "own-motions",
  name: "Chuyển động của nhân vật & gói động tác",
  description:
    "Lưu chuyển động theo nhân vật, động tác dùng chung cho mọi nhân vật, nhập / xuất gói .kivmotion.",
});
