/** Rigs and animates characters. Body parts are recognised by the names of their layers. */
import "./open-frame";
import "./refs";
import { App } from "../../../core/app";
import { commands, menus, plugins } from "../../../core/registry";
import { CharRig, type CharRigApi } from "../auto-rig-api";
import { rigging } from "./apply";
import { rigDialog } from "./dialog";
import { finding } from "./find";
import { naming } from "./names";
import { studying } from "./paint";
import { vocabulary } from "./parts";
import { planning } from "./plan";
import { motions } from "./ready-motions";
import { swapping } from "./swap";

const members: CharRigApi = {
  ...vocabulary,
  ...naming,
  ...studying,
  ...planning,
  ...finding,
  ...rigging,
  ...swapping,
  ...motions,
  rigDialog,
};
Object.assign(CharRig, members);

App.registerIcon(
  "rig",
  '<circle cx="12" cy="4.5" r="2.5"/><path d="M12 7v7M12 9l-5 3.5M12 9l5 3.5M12 14l-3.5 6.5M12 14l3.5 6.5"/>' +
    '<circle cx="12" cy="9" r="1.2" fill="currentColor"/><circle cx="12" cy="14" r="1.2" fill="currentColor"/>',
);
menus.add({ id: "character", label: "Nhân vật", order: 46 });
commands.add({
  id: "char.rig",
  menu: ["character", 10],
  label: "Tự động rig nhân vật...",
  category: "Nhân vật",
  icon: "rig",
  layerMenu: ["rig", 10],
  run: () => CharRig.rigDialog(),
});
plugins.add({
  id: "char-rig",
  name: "Tự động rig nhân vật + chuyển động mẫu — v1.17.28",
  description:
    "Rig theo tên lớp chuẩn, 25 chuyển động mẫu luôn về tư thế gốc, vẫy/chỉ tay dùng cánh tay gần camera và vung về phía mặt ở góc 3/4, đổi bộ phận.",
});
