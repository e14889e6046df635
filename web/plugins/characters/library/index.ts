/** The library of characters, objects and media that all projects share. */
import { App } from "../../../core/app";
import { commands, fileHandlers, plugins } from "../../../core/registry";
import { mediaMenu } from "../../../panels/api";
import { UI } from "../../../ui/api";
import { CharLib, type CharLibApi, type CharLibStart } from "../library-api";
import { capturing } from "./capture";
import { inserting } from "./insert";
import { kinds } from "./kinds";
import { libraryFile, pickLibrary } from "./library-file";
import { media, pickMediaFiles } from "./media";
import { painting } from "./panel";
import { pickProjects, projectFiles } from "./project-files";
import { saving } from "./save";
import { saveDialog } from "./save-dialog";
import { choosing } from "./source";
import { orShowError, storing } from "./store";
import { swapping } from "./swap";

/**
 * The `Omit` type makes the compiler demand every member of `CharLibApi` that `CharLibStart`
 * doesn't name. A feature module that drops a method therefore breaks the build here. If two
 * modules define the same name, the later spread wins.
 */
const members: Omit<CharLibApi, CharLibStart> = {
  ...kinds,
  ...storing,
  ...choosing,
  ...capturing,
  ...saving,
  ...media,
  ...inserting,
  ...swapping,
  ...projectFiles,
  ...libraryFile,
  ...painting,
  saveDialog,
};
// Fills the existing object instead of replacing it, because modules such as `insert.ts` have
// already imported `CharLib`. They read its members when a function runs, so these members can't
// be used before this line.
Object.assign(CharLib, members);

App.registerIcon(
  "library",
  '<rect x="4" y="4" width="4.5" height="16" rx="1"/><rect x="8.5" y="4" width="4.5" height="16" rx="1"/>' +
    '<path d="M14.6 5.6l3.6-1 3.9 14.6-3.6 1z"/><path d="M4 8h9M4 16.500h9"/>',
);

const category = "Nhân vật";
commands.add({
  id: "charlib.panel",
  menu: ["character", 5],
  label: "Hiện panel Thư viện",
  category,
  run: () => UI.revealPanel("charlib"),
});
commands.add({
  id: "char.save",
  menu: ["character", 20],
  label: "Lưu vào thư viện...",
  category,
  icon: "library",
  run: () => CharLib.saveDialog(),
});
commands.add({
  id: "char.swap",
  menu: ["character", 25],
  label: "Đổi bộ phận từ thư viện (đầu, tóc, mặt, thân, tay, chân, giày)...",
  category,
  layerMenu: ["rig", 30],
  // Without the rig plugin, `App.CharRig` is undefined and the command stays disabled.
  enabled: () => Boolean(App.CharRig?.findChar()),
  run: () => CharLib.swapDialog(),
});
commands.add({
  id: "charlib.export",
  menu: ["character", 60, "line"],
  label: "Xuất thư viện (.kivlib)...",
  category,
  // `exportLib` returns null if the library is empty or the user stops the job. Other failures,
  // such as a document above the size limit, reject and are shown under this title.
  run: () => void orShowError(CharLib.exportLib(), "Không xuất được thư viện"),
});
commands.add({
  id: "charlib.import",
  menu: ["character", 61],
  label: "Nhập thư viện (.vqlib)...",
  category,
  // `importFile` reports a failed import itself and returns 0. What can still reject is choosing
  // the file or the final refresh.
  run: () => void orShowError(pickLibrary()),
});
commands.add({
  id: "charlib.importSvl",
  label: "Nhập dự án (.svl) vào thư viện...",
  category,
  run: pickProjects,
});
commands.add({
  id: "charlib.saveMedia",
  label: "Nhập media vào thư viện...",
  category,
  run: pickMediaFiles,
});

fileHandlers.add({
  id: "vqlib",
  accept: ".kivlib,.vqlib",
  // Looks at the name alone. The content is checked later, when `openLibraryFile` rejects a
  // document with another format.
  test: ({ name }) => App.Formats.isLibName(name),
  // Drops the number of imported items, so that the handler's result is null.
  handle: (file) => CharLib.importFile(file).then(() => null),
});

mediaMenu.add({
  id: "library",
  order: 10,
  items: ({ id }) => [
    { label: "Lưu vào thư viện", run: () => void orShowError(CharLib.saveFromProject(id)) },
  ],
});

plugins.add({
  id: "char-library",
  name: "Thư viện nhân vật / đồ vật / media — Kivrel 1.0.3",
  description:
    "Giữ nhân vật, đồ vật và media dùng lại cho mọi dự án. Đọc và ghi tệp thư viện .kivlib (vẫn nhập .vqlib), đọc tệp dự án .kivrel / .svl và gói động tác .kivmotion.",
  // Reads the stored items once at the start. The command and menu entries above are registered
  // without waiting for it.
  init: () => void orShowError(CharLib.refresh(), "Không đọc được thư viện"),
});
