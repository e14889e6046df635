import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { Viewer } from "../../../../panels/viewer/api";
import { Keyboard } from "../../../../shell/keyboard/api";
import { iconEl } from "../../../../ui/icons";
import { Skeleton } from "../../skeleton-api";
import { SWAP_LABEL, swapSides } from "../commands/sides";
import { chosenBones } from "../figure/find";
import { dataOf } from "../figure/joints";
import { tables } from "../figure/tables";
import { boneList } from "./bones";
import { hintFor } from "./hint";

const { h } = util;

/**
 * Height of the viewer in pixels. If it is lower, the panel starts collapsed, since it would cover much of the
 * picture.
 */
const LOW_VIEWER_PX = 480;

/** Whether the user has collapsed the panel and its list of bones. Undefined as long as the user has changed neither. */
const chosen: { panel?: boolean; bones?: boolean } = {};

const isFolded = {
  /**
   * Without a choice of the user, the panel is only collapsed if the viewer is low and the skeleton isn't selected.
   */
  panel: (s: Layer): boolean =>
    chosen.panel ?? (Viewer.stageH < LOW_VIEWER_PX && !App.state.selection.includes(s.id)),
  bones: (): boolean => chosen.bones ?? (Viewer.stageH < LOW_VIEWER_PX && !Skeleton.drawMode),
};

function fold(part: keyof typeof isFolded, s: Layer): void {
  chosen[part] = !isFolded[part](s);
  Skeleton.refreshHud();
}

const arrow = (part: keyof typeof isFolded, s: Layer): string => (isFolded[part](s) ? "▸" : "▾");

interface Button {
  label: string;
  title: string;
  on?: boolean;
  off?: boolean;
  run(): void;
}

const buttonOf = ({ label, title, on, off, run }: Button): HTMLElement =>
  h(
    "button",
    { class: `btn small${on ? " on" : ""}`, type: "button", title, disabled: off, onclick: run },
    label,
  );

const buttonRows = (rows: readonly Button[][]): HTMLElement[] =>
  rows.map((buttons) => h("div", { class: "skel-buttons" }, buttons.map(buttonOf)));

function head(s: Layer): HTMLElement {
  const view = h(
    "select",
    { class: "f-input skel-view", title: "Hướng nhìn" },
    tables.VIEWS.map(({ id, label }) => h("option", { value: id, selected: id === dataOf(s).view }, label)),
  );
  view.addEventListener("change", () => Skeleton.setView(s, view.value));
  return h(
    "div",
    { class: "skel-head" },
    h(
      "button",
      { class: "skel-fold", type: "button", title: "Thu gọn / mở", onclick: () => fold("panel", s) },
      arrow("panel", s),
      iconEl("skel", 16),
      h("span", { class: "skel-name", title: s.name }, s.name),
    ),
    view,
  );
}

function flip(s: Layer, field: "hideFar" | "lockFar", label: string): void {
  App.edit(label, () => {
    dataOf(s)[field] = !dataOf(s)[field];
  });
  Skeleton.refreshHud();
  Viewer.drawOverlay();
}

export function editJoints(on: boolean): void {
  Skeleton.editJoints = on;
  if (on) Object.assign(Skeleton, { drawMode: false, drawTarget: null });
  Skeleton.refreshHud();
  Renderer.request();
  Viewer.drawOverlay();
}

const modeButtons = (s: Layer): Button[][] => {
  const { view, hideFar, lockFar } = dataOf(s);
  const off = view === "front";
  return [
    [
      {
        label: "Đảo bên",
        title: "Đổi bên gần / bên xa (3/4, nghiêng)",
        off,
        run: () => Skeleton.flipSide(s),
      },
      {
        label: "Vẽ xương",
        title:
          "Bật: bấm tên xương trong danh sách rồi kéo trên khung xem từ khớp gốc tới đầu xương (gần đầu xương có sẵn = hút vào khớp)",
        on: Skeleton.drawMode,
        run: () => Skeleton.setDrawMode(!Skeleton.drawMode),
      },
      {
        label: "Chỉnh khớp",
        title:
          "Bật: kéo chấm khớp để chỉnh độ dài từng xương (người lùn, tay dài…); kéo ô vuông quanh khung = phóng to / thu nhỏ cả bộ xương + lớp đã gắn (tâm là Hông); kéo nút tròn ở Hông = dời cả bộ",
        on: Skeleton.editJoints,
        run: () => editJoints(!Skeleton.editJoints),
      },
    ],
    [
      {
        label: "Ẩn bên xa",
        title: "Tạm ẩn xương bên xa",
        on: hideFar,
        off,
        run: () => flip(s, "hideFar", "Ẩn bên xa"),
      },
      {
        label: "Khóa bên xa",
        title: "Không bấm chọn được xương bên xa",
        on: lockFar,
        off,
        run: () => flip(s, "lockFar", "Khóa bên xa"),
      },
    ],
  ];
};

const keyButtons = (s: Layer): Button[][] => {
  const [key] = Keyboard.get("skel.keyBranch");
  const branch =
    "Đặt keyframe tại đầu phát cho xương đang chọn và mọi xương con (vd Cánh tay → Cẳng tay → Bàn tay); xương khác giữ nguyên";
  return [
    [
      {
        label: "Gắn theo tên",
        title: "Gắn mọi lớp / hình có tên bộ phận (tay trái, đầu, đùi phải…)",
        run: () => void Skeleton.autoAttachByName(),
      },
      {
        label: SWAP_LABEL,
        title:
          "Trái / phải là của nhân vật: ở chính diện, tay trái của nhân vật nằm bên phải màn hình. Bấm để đổi bên mọi hình đã gắn; hình không xê dịch.",
        run: swapSides,
      },
    ],
    [
      {
        label: "Keyframe tư thế",
        title: "Đặt keyframe cho mọi xương đang dùng tại đầu phát",
        run: () => Skeleton.keyPose(s),
      },
      {
        label: "Keyframe nhánh",
        title: branch + (key ? ` (${key})` : ""),
        off: !chosenBones(s).length,
        run: () => void Skeleton.keyBranch(s),
      },
    ],
  ];
};

/** Builds the panel for a skeleton. It is rebuilt at each refresh. */
export function buildPanel(s: Layer): HTMLElement[] {
  if (isFolded.panel(s)) return [head(s)];
  const bones = h(
    "button",
    { class: "skel-list-head", type: "button", onclick: () => fold("bones", s) },
    `${arrow("bones", s)} Danh sách xương`,
  );
  return [
    head(s),
    h("div", null, buttonRows(modeButtons(s))),
    bones,
    ...(isFolded.bones() ? [] : [boneList(s)]),
    h("p", { class: "hint skel-hint" }, hintFor(s)),
    h("div", null, buttonRows(keyButtons(s))),
  ];
}
