import { App } from "../../../../core/app";
import { util } from "../../../../core/util";
import { Project } from "../../../../model/project/api";
import { UI } from "../../../../ui/api";
import { checkLine } from "../../../../ui/check-line";
import { Skeleton, type SkeletonApi, type ViewId } from "../../skeleton-api";
import { dataOf } from "../figure/joints";
import { tables } from "../figure/tables";

const { h } = util;

const DRAW_IT =
  "Bộ xương trống: bấm tên xương trong danh sách rồi kéo trên khung xem từ khớp gốc tới đầu xương.";

export const creating = {
  create(view = "front", { custom = false } = {}) {
    const skeleton = App.edit(custom ? "Tạo bộ xương tự vẽ" : "Tạo bộ xương ảo", () => {
      const { duration } = App.project.comp;
      const layer = Project.addLayer("skeleton", { view, start: 0, dur: duration, index: 0, select: false });
      Object.assign(layer, { start: 0, dur: duration });
      if (!custom) return layer;
      const data = dataOf(layer);
      Object.assign(data, { cj: util.clone(Skeleton.joints(layer, "front")), drawn: {} });
      layer.name = layer.name.replace("Bộ xương", "Bộ xương tự vẽ");
      return layer;
    });
    Skeleton.setBones(skeleton, [], { keepLayers: true });
    App.setSelection([skeleton.id]);
    if (custom) {
      Skeleton.setDrawMode(true, "hips");
      UI.toast(DRAW_IT, "ok");
    } else {
      Skeleton.setDrawMode(false);
      const { label } = tables.VIEWS.find(({ id }) => id === dataOf(skeleton).view)!;
      UI.toast(`Đã tạo bộ xương (${label}). Bấm một xương rồi vẽ, hoặc Ctrl+bấm lớp để gắn.`, "ok");
    }
    return skeleton;
  },
} satisfies Partial<SkeletonApi>;

export function createDialog(): void {
  let view: ViewId = "front";
  const buttons = tables.VIEWS.map(({ id, label }) => {
    const choose = () => {
      view = id;
      show();
    };
    return { id, el: h("button", { class: "btn", type: "button", onclick: choose }, label) };
  });
  const show = () => {
    for (const { id, el } of buttons) {
      el.classList.toggle("primary", id === view);
      el.setAttribute("aria-pressed", String(id === view));
    }
  };
  show();
  let custom = false;
  const empty = "Bộ xương trống — tự vẽ từng xương (chỉ cần xương mình dùng, vd hông + 2 tay)";
  const hint =
    'Bộ xương chỉ hiện khi dựng, không có trong video xuất. Đổi hướng / chỉnh khớp sau trong khung "Bộ xương" trên khung xem.';
  UI.dialog({
    title: "Tạo bộ xương ảo",
    width: 420,
    content: h(
      "div",
      { class: "skel-form" },
      h("p", null, "Chọn hướng nhìn của nhân vật:"),
      h(
        "div",
        { class: "skel-views" },
        buttons.map(({ el }) => el),
      ),
      checkLine(empty, custom, (on) => {
        custom = on;
      }),
      h("p", { class: "hint" }, hint),
    ),
    buttons: [
      { label: "Hủy" },
      {
        label: "Tạo",
        primary: true,
        run(close) {
          close();
          Skeleton.create(view, { custom });
        },
      },
    ],
  });
}
