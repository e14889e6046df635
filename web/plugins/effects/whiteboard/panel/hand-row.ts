/*
 * Builds the row of hand buttons in the panel and keeps the highlighted button in step with the
 * layer's settings. A ready-made hand is stored by its id, while the ids "custom" and "layer"
 * stand for the user's own hand, which is chosen in a dialog. Changes go through the form, which
 * makes them undoable, and the refresh function reads the settings again through the form instead
 * of keeping a copy.
 */
import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Whiteboard } from "../../whiteboard-api";
import type { Form } from "./form";

const { h } = util;

const OWN = "Bàn tay của bạn: ảnh PNG trong suốt hoặc một lớp trong dự án (bấm chọn đầu bút)";
const PICTURE_SIDE_PX = 34;

const isOwn = (hand: string) => hand === "custom" || hand === "layer";

function nameOf({ wb }: Layer): string {
  if (wb?.hand === "custom") return wb.ch?.name || "ảnh";
  return App.findLayer(wb?.hl?.id)?.name ?? "(lớp đã xóa)";
}

/**
 * Adds the buttons with which the user chooses a picture for the animated hand that seems to draw the layer. If
 * another layer serves as the hand, also adds a switch that hides that layer at its normal position.
 */
export function handRow(form: Form): void {
  const { container, port, settings } = form;
  const choose = (id: string) => {
    form.change("Đổi bàn tay", "hand", (changed) => void (changed.hand = id));
    // The loop that draws the sample tiles reads `dataset.hand` for each drawing, so this is
    // enough to show the new hand there without building the tiles again.
    for (const tile of container.querySelectorAll<HTMLElement>(".wb-tile canvas")) tile.dataset.hand = id;
  };
  const hands = Whiteboard.hands().map(({ id, label }) => {
    const props = { class: "btn wb-hand", type: "button", title: label, "aria-label": label };
    const el = h("button", { ...props, onclick: () => choose(id) }, id === "khong" && "∅");
    el.insertAdjacentHTML("beforeend", App.WBHands?.svg(id, PICTURE_SIDE_PX) ?? "");
    return { id, el };
  });
  const own = h(
    "button",
    { class: "btn wb-hand-own", type: "button", onclick: () => void Whiteboard.customHand.dialog(form.now) },
    "Bàn tay của bạn…",
  );
  const refresh = () => {
    const { hand } = form.settings;
    for (const { id, el } of hands) el.classList.toggle("on", id === hand);
    own.classList.toggle("on", isOwn(hand));
    own.title = isOwn(hand) ? `Đang dùng: ${nameOf(form.now)} — bấm để đổi` : OWN;
  };
  port.add({ refresh });
  form.row("Bàn tay", [...hands.map(({ el }) => el), own]);
  // `settings` was read when the row was built, so choosing another hand later doesn't by itself
  // add or remove this switch.
  if (settings.hand !== "layer" || !settings.hl) return;
  const hide = port.field.checkbox({
    // A missing `hide` counts as on. Only an explicit false shows the layer at its old place.
    get: () => form.settings.hl?.hide !== false,
    set: (on: boolean) =>
      form.change(
        "Bàn tay: ẩn lớp gốc",
        "hlhide",
        (changed) => void (changed.hl = { ...changed.hl, hide: on }),
      ),
  });
  const text = "lớp làm bàn tay không hiện thêm ở chỗ cũ";
  form.row("Ẩn lớp gốc", [port.add(hide).el, h("span", { class: "hint", text })]);
}
