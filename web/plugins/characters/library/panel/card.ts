import { util } from "../../../../core/util";
import { pickTool } from "../../../../shell/commands/list-entry";
import { UI } from "../../../../ui/api";
import { askName } from "../../../../ui/ask-name";
import { onDouble } from "../../../../ui/double";
import { iconEl } from "../../../../ui/icons";
import { CharLib, type LibraryItem } from "../../library-api";
import { catLabel } from "../kinds";
import { isPlaying, togglePreview } from "../preview";
import { orShowError } from "../store";
import { dragAs } from "./drag";

const { h } = util;

const ICONS: Record<string, string> = { image: "image", audio: "music" };

function button(label: string, title: string, run: () => void, extra = ""): HTMLButtonElement {
  const onclick = (event: Event) => {
    event.stopPropagation();
    run();
  };
  const props = { type: "button", class: `cl-button ${extra}`, title, "aria-label": title, onclick };
  return h("button", props, label);
}

function picture(item: LibraryItem): HTMLElement {
  if (item.thumb) return h("img", { class: "cl-thumb", src: item.thumb, draggable: "false", alt: "" });
  const icon = CharLib.isMedia(item) && iconEl(ICONS[item.category] ?? "film", 32);
  return h("div", { class: "cl-thumb" }, icon);
}

function rename({ id, name }: LibraryItem): void {
  const run = (text: string) => void orShowError(CharLib.rename(id, text));
  askName("Đổi tên mục thư viện", name, run, { label: "Đổi tên", width: 380 });
}

async function remove({ id, name }: LibraryItem): Promise<void> {
  if (await UI.confirm(`Xóa “${name}” khỏi thư viện?`, "Xóa"))
    await orShowError(CharLib.remove(id), "Không xóa được");
}

function badge(item: LibraryItem): HTMLElement {
  const made = item.rigged ? " • rig" : item.skel ? " • xương" : "";
  return h("span", { class: made ? "cl-badge on" : "cl-badge" }, catLabel(item) + made);
}

export function cardOf(item: LibraryItem): HTMLElement {
  const { id, name, fav, category } = item;
  const media = CharLib.isMedia(item);
  const parts = media ? [] : CharLib.cardParts.sorted().map((part) => part.build(item));
  const [star, tip] = fav ? ["★", "Bỏ yêu thích"] : ["☆", "Yêu thích (ghim lên đầu)"];
  const [sign, listen] = isPlaying(id) ? ["■", "Dừng"] : ["▶", "Nghe thử"];
  const use = media ? "nhấp đúp / kéo vào timeline hoặc khung xem" : "nhấp đúp để chèn, kéo vào khung xem";
  const classes = ["cl-card", fav && "fav", media && "media"].filter(Boolean).join(" ");
  const card = h(
    "div",
    { class: classes, title: `${name} — ${use}`, dataset: { item: id } },
    picture(item),
    h("span", { class: "cl-name", title: name, text: name }),
    badge(item),
    button(star, tip, () => void orShowError(CharLib.setFav(id)), "cl-star"),
    category === "audio" && button(sign, listen, () => togglePreview(item), "cl-listen"),
    h(
      "div",
      { class: "cl-actions" },
      button("✎", "Đổi tên", () => rename(item)),
      button("✕", "Xóa khỏi thư viện máy này", () => void remove(item)),
    ),
    parts,
  );
  const removeByKey = () => CharLib.get(id) && remove(item);
  card.addEventListener("pointerdown", () => pickTool(removeByKey, ".cl-panel"));
  onDouble(card, `library${id}`, () => void orShowError(CharLib.insert(item), "Không chèn được"));
  dragAs(card, item);
  return card;
}
