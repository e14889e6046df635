import { App } from "../../core/app";
import { DEFAULT_ORDER } from "../../core/ordered";
import type { MediaItem } from "../../core/records";
import { util } from "../../core/util";
import { Media, type MediaGroupAction } from "../../engine/media/api";
import { Project } from "../../model/project/api";
import { pickEntry } from "../../shell/commands/list-entry";
import { UI } from "../../ui/api";
import { noteUse, onDouble } from "../../ui/double";
import { iconEl } from "../../ui/icons";
import { mediaMenu } from "../api";
import { addButton, deleteButton, dragAs, smallButton, texts } from "./parts";
import type { ListState } from "./state";

const { h } = util;

const KINDS = {
  video: { icon: "film", label: "Video" },
  image: { icon: "image", label: "Ảnh" },
  audio: { icon: "music", label: "Âm thanh" },
};
const HINT =
  'Bấm "Nhập tệp...", nhấp đúp vào vùng trống này (hoặc Ctrl+I), hoặc kéo thả video, ảnh, âm thanh vào cửa ' +
  "sổ này.";

function facts(item: MediaItem): string {
  if (item.missing) return "⚠ Thiếu tệp - hãy nhập lại cùng tên";
  const { kind, width, height, duration, size } = item;
  const known = [
    (KINDS[kind] ?? KINDS.image).label,
    width && `${width}×${height}`,
    duration && util.fmtShort(duration),
    size && util.fmtBytes(size),
  ];
  return known.filter(Boolean).join(" • ");
}

function rowTitle({ aiSeed, ai }: MediaItem): string {
  const use = "Nhấp đúp để thêm vào timeline • kéo thả vào timeline/khung xem";
  if (aiSeed === undefined || aiSeed === null) return use;
  const { prompt } = (ai ?? {}) as { prompt?: string };
  const again = " (Dùng lại seed: chọn lớp ảnh này → bảng Thuộc tính)";
  return `Ảnh AI • seed ${aiSeed}${prompt ? ` • ${prompt}` : ""}${again}\n${use}`;
}

const addAtPlayhead = (item: MediaItem) => void Project.addMedia(item, App.state.time);

async function relink(id: string): Promise<void> {
  const [file] = await App.pickFiles("file-relink1", "", false);
  if (file) await Media.relinkWith(id, file);
}

function addByButton(item: MediaItem): HTMLElement {
  const button = addButton("Thêm vào bố cục tại đầu phát");
  const add = () => {
    noteUse();
    addAtPlayhead(item);
  };
  if (App.Touch) App.Touch._tapBtn(button, add);
  else button.addEventListener("click", add);
  for (const type of ["pointerdown", "dblclick"]) {
    button.addEventListener(type, (event) => event.stopPropagation());
  }
  return button;
}

function openMenu(event: MouseEvent, item: MediaItem): void {
  const items = mediaMenu.sorted().flatMap((entry) => entry.items(item));
  if (!items.length) return;
  event.preventDefault();
  event.stopPropagation();
  UI.popupMenu(items, event.clientX, event.clientY);
}

/**
 * Shortens the name of a media item in a group. All names in a group begin with the name of their source file, which
 * would leave no space for the rest of the name.
 */
function shortName({ name, group }: MediaItem): string {
  if (!group) return name;
  const own = name.startsWith(`${group}/`) ? name.slice(group.length + 1) : name;
  return own.replace(/^[^/]+\.\w{3,4}\//, "");
}

/** Lists all values that the row of a media item shows. The row is built again when one of them changes. */
const shownValues = (item: MediaItem): unknown[] => {
  const { name, group, thumb, missing, kind, width, height, duration, size, aiSeed, ai } = item;
  return [item, name, group, thumb, missing, kind, width, height, duration, size, aiSeed, ai];
};

/**
 * Removes the item for a press of the Delete key. Asks first, because Undo can't bring the item back and the
 * key may have been meant for something else. An item in use isn't removed; `Media.remove` then tells why.
 */
async function removeByKey({ id, name }: MediaItem): Promise<void> {
  const isRemovable = Media.get(id) && !Media.inUse(id);
  if (isRemovable && !(await UI.confirm(`Xóa "${name}" khỏi dự án?`, "Xóa"))) return;
  Media.remove(id);
}

function mediaRow(item: MediaItem): HTMLElement {
  const { id, name, group, thumb, missing } = item;
  const short = shortName(item);
  const picture = thumb
    ? h("img", { class: "mi-thumb", src: thumb, draggable: "false" })
    : h("div", { class: "mi-thumb", html: App.icon((KINDS[item.kind] ?? KINDS.image).icon, 20) });
  const classes = ["media-item", group && "grouped", missing && "missing"];
  const row = h(
    "div",
    { class: classes.filter(Boolean).join(" "), title: rowTitle(item), dataset: { media: id } },
    picture,
    texts(short, facts(item), name),
    deleteButton("Xóa khỏi dự án", () => Media.remove(id)),
    missing
      ? smallButton("Liên kết...", "Chọn tệp gốc để liên kết lại media này", () => void relink(id))
      : addByButton(item),
  );
  row.addEventListener("pointerdown", () => pickEntry({ delete: () => removeByKey(item) }));
  if (missing) return row;
  row.addEventListener("contextmenu", (event) => openMenu(event, item));
  dragAs(row, id, short);
  onDouble(row, `media${id}`, () => addAtPlayhead(item));
  return row;
}

const isFolded = (group: string, state: ListState) => state.folded.get(group) ?? !!Media.groupComp(group);

function groupHead(group: string, count: number, state: ListState): HTMLElement {
  const comp = Project.getCompData(Media.groupComp(group))?.comp;
  const folded = isFolded(group, state);
  const title = comp
    ? `Ảnh gốc của bố cục "${comp.name}" (mục Bố cục ở trên). Bấm để thu gọn/mở nhóm`
    : "Bấm để thu gọn/mở nhóm";
  const place = ({ order = DEFAULT_ORDER }: MediaGroupAction) => order;
  const actions = Media.groupActions
    .filter((action) => action.show?.(group) ?? true)
    .sort((a, b) => place(a) - place(b));
  const toggle = (event: MouseEvent) => {
    if ((event.target as Element).closest("button")) return;
    state.folded.set(group, !folded);
    state.render();
  };
  return h(
    "div",
    { class: folded ? "media-group sec-head collapsed" : "media-group sec-head", title, onclick: toggle },
    iconEl("chevron", 12),
    texts(group, `${count} mục${comp ? " • ảnh của bố cục" : ""}`),
    actions.map((action) => smallButton(action.label, action.title, () => action.run(group))),
  );
}

export function mediaList(state: ListState): HTMLElement[] {
  const items = Media.list();
  const rows: HTMLElement[] = [h("div", { class: "pj-head" }, h("span", { text: "Media" }))];
  if (!items.length) {
    const hint = ["Chưa có media.", HINT].map((text) => h("div", { text }));
    return [...rows, h("div", { class: "hint pj-empty" }, hint)];
  }
  const sizes = new Map<string, number>();
  for (const { group } of items) if (group) sizes.set(group, (sizes.get(group) ?? 0) + 1);
  const headed = new Set<string>();
  for (const item of items) {
    const { group } = item;
    if (group && !headed.has(group)) rows.push(groupHead(group, sizes.get(group)!, state));
    if (group) headed.add(group);
    if (!group || !isFolded(group, state))
      rows.push(state.rows.row(item.id, shownValues(item), () => mediaRow(item)));
  }
  return rows;
}
