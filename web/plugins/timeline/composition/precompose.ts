/*
 * Shows the dialog that turns the selected layers into a nested composition. The selection is
 * captured as ids when the dialog opens, and the layers are looked up again when the user
 * confirms. The change itself is one edit around Project.precompose.
 */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Project } from "../../../model/project/api";
import { UI } from "../../../ui/api";
import { typeFirst } from "../../../ui/dialog";

const NOTHING_SELECTED_TEXT = "Hãy chọn một hoặc nhiều lớp trong timeline (Shift/Ctrl+bấm)";
const DONE = "Đã tạo bố cục lồng. Nhấp đúp lớp comp để mở.";

const hint = (count: number): string =>
  `Gom ${count} lớp vào một bố cục mới. Thời gian và biến đổi được giữ nguyên; lớp comp thay thế đặt tại đúng vị trí cũ.`;

/** Asks for a name and moves the selected layers into a new composition. */
export function openPrecompose(): void {
  const ids = App.getSelectedLayers().map((layer) => layer.id);
  if (!ids.length) {
    UI.toast(NOTHING_SELECTED_TEXT, "warn");
    return;
  }
  // This variable is the only store for the typed name: the field reads and writes it, and
  // `create` uses its last value.
  let name = `Pre-comp ${App.project.nextCompId}`;
  const field = UI.field.text({ get: () => name, set: (text: string) => void (name = text) });
  const create = () => {
    dialog.close();
    // A layer may be gone by the time the user confirms, so ids without a layer are dropped.
    const layers = ids.map((id) => App.getLayer(id)).filter((layer) => layer !== null);
    // A name of only spaces trims to an empty string and is passed as undefined, just as if no
    // name was given.
    App.edit("Pre-compose", () => Project.precompose(layers, name.trim() || undefined));
    UI.toast(DONE, "ok");
  };
  const dialog = UI.dialog({
    title: "Pre-compose",
    width: 440,
    modal: true,
    content: [
      util.h("p", { class: "hint", text: hint(ids.length) }),
      util.h("div", { style: { "--label-w": "110px" } }, UI.row("Tên bố cục mới: ", field.el)),
    ],
    buttons: [{ label: "Hủy" }, { label: "Tạo", primary: true, run: create }],
  });
  const input = field.input as HTMLInputElement;
  input.setAttribute("aria-label", "Tên bố cục mới");
  typeFirst(dialog, input);
}
