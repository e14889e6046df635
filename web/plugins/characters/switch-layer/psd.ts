import type { MediaItem } from "../../../core/records";
import { util } from "../../../core/util";
import { Media } from "../../../engine/media/api";
import { UI } from "../../../ui/api";
import { Switch, type SwitchApi } from "../switch-layer-api";

/** Name shown for the pictures that lie in no folder of the document. */
const ROOT_FOLDER_LABEL = "(gốc)";
/** Folder names that suggest switchable pictures, such as mouths, hands and eyes. Such a folder is preselected. */
const SWITCHABLE_FOLDER = /mouth|miệng|mieng|mom|hand|tay|eye|mắt/i;

const membersOf = (group: string): MediaItem[] =>
  Media.list().filter((item) => item.group === group && !item.missing);

function createFromFolder(folder: string, items: readonly MediaItem[]) {
  return Switch.fromMediaItems(items, { psd: true, name: `Đổi hình: ${folder}` });
}

function askForFolder(folders: Map<string, MediaItem[]>): void {
  const names = [...folders.keys()];
  let chosen = names.find((name) => SWITCHABLE_FOLDER.test(name.normalize("NFC"))) ?? names[0]!;
  const list = UI.field.select({
    options: names.map((name) => [name, `${name} (${folders.get(name)!.length} hình)`]),
    get: () => chosen,
    set: (name: string) => void (chosen = name),
  });
  UI.dialog({
    title: "Tạo lớp đổi hình từ thư mục PSD",
    width: 420,
    content: util.h("div", null, UI.row("Thư mục: ", list.el)),
    buttons: [
      { label: "Hủy" },
      {
        label: "Tạo",
        primary: true,
        run(close) {
          close();
          createFromFolder(chosen, folders.get(chosen)!);
        },
      },
    ],
  });
}

export const documents = {
  psdFolders(group) {
    const folders = new Map<string, MediaItem[]>();
    for (const item of membersOf(group)) {
      if (!item.psd || item.psd.flat) continue;
      const { layerName = "" } = item.psd;
      const folder = layerName.slice(0, Math.max(0, layerName.lastIndexOf("/"))) || ROOT_FOLDER_LABEL;
      folders.set(folder, [...(folders.get(folder) ?? []), item]);
    }
    return folders;
  },

  fromPsdGroup(group, folder) {
    const folders = Switch.psdFolders(group);
    if (!folders.size) {
      UI.toast("Nhóm này không có lớp PSD", "warn");
      return null;
    }
    const wanted = folder ?? (folders.size === 1 ? [...folders.keys()][0] : undefined);
    if (wanted !== undefined) return createFromFolder(wanted, folders.get(wanted) ?? []);
    askForFolder(folders);
    return null;
  },
} satisfies Partial<SwitchApi>;

/**
 * Creates a switch layer, which shows one picture at a time, from a group of media. If the media come from a PSD
 * document, the pictures keep their positions in the document.
 */
function fromGroup(group: string): void {
  const items = Media.list().filter((item) => item.group === group);
  if (items.some(({ psd }) => psd)) Switch.fromPsdGroup(group);
  else Switch.fromMediaItems(membersOf(group), { name: `Đổi hình: ${group}` });
}

Media.groupActions.push({
  id: "switch",
  label: "→ Đổi hình",
  title: "Tạo lớp đổi hình từ 1 thư mục của PSD (mỗi lớp trong thư mục = 1 hình)",
  run: fromGroup,
});
