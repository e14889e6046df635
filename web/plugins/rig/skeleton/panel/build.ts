/*
 * Builds the contents of the skeleton panel: the head, the mode buttons, the list of bones, a hint
 * and the keyframe buttons. Button rows are first described as plain `Button` records and then
 * turned into elements. The elements show the state at the time of building, so the handlers here
 * that change what the panel shows end in a refresh or call a `Skeleton` method. Only the folding
 * choices are kept here between two builds, and they apply to all skeletons.
 */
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
 * Minimum height of the viewer in pixels at which the skeleton panel starts expanded. In a lower viewer, the panel
 * would cover much of the picture.
 */
const LOW_VIEWER_PX = 480;

/**
 * Whether the user has collapsed the skeleton panel (`panel`) and the list of bones in it (`bones`). Each field is
 * undefined until the user collapses or expands this part for the first time.
 */
const foldedByUser: { panel?: boolean; bones?: boolean } = {};

const isFolded = {
  /**
   * Whether the skeleton panel is collapsed. If the user has never opened or closed the panel, it is collapsed if
   * there is little space for it (`LOW_VIEWER_PX`) and the skeleton isn't selected.
   */
  panel: (skeleton: Layer): boolean =>
    foldedByUser.panel ?? (Viewer.stageH < LOW_VIEWER_PX && !App.state.selection.includes(skeleton.id)),
  // In a low viewer the list starts collapsed, except in drawing mode, where the user has to pick
  // the bone in it. A choice by the user takes precedence, even if it is `false`.
  bones: (): boolean => foldedByUser.bones ?? (Viewer.stageH < LOW_VIEWER_PX && !Skeleton.drawMode),
};

/**
 * Stores the opposite of what is visible now, not of the stored value, which may still be
 * undefined. If the panel is collapsed only because the viewer is 400 pixels high, the first click
 * stores `false` and the panel opens. From then on the height no longer matters.
 */
function fold(part: keyof typeof isFolded, skeleton: Layer): void {
  foldedByUser[part] = !isFolded[part](skeleton);
  Skeleton.refreshHud();
}

const arrow = (part: keyof typeof isFolded, skeleton: Layer): string =>
  isFolded[part](skeleton) ? "▸" : "▾";

/**
 * `on` highlights the button of an active mode or option, and `off` disables the button.
 */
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

/**
 * The head is also the whole panel while it is collapsed, so the button that expands it again has
 * to be here.
 */
function head(skeleton: Layer): HTMLElement {
  const view = h(
    "select",
    { class: "f-input skel-view", title: "Hướng nhìn" },
    tables.VIEWS.map(({ id, label }) =>
      h("option", { value: id, selected: id === dataOf(skeleton).view }, label),
    ),
  );
  view.addEventListener("change", () => Skeleton.setView(skeleton, view.value));
  return h(
    "div",
    { class: "skel-head" },
    h(
      "button",
      { class: "skel-fold", type: "button", title: "Thu gọn / mở", onclick: () => fold("panel", skeleton) },
      arrow("panel", skeleton),
      iconEl("skel", 16),
      h("span", { class: "skel-name", title: skeleton.name }, skeleton.name),
    ),
    view,
  );
}

/**
 * Reads the flag again when clicked, so it reverses the current value. The refresh and the redraw
 * come after the edit because the buttons, the rows and the bones in the viewer all depend on the
 * new value.
 */
function flip(skeleton: Layer, field: "hideFar" | "lockFar", label: string): void {
  App.edit(label, () => {
    dataOf(skeleton)[field] = !dataOf(skeleton)[field];
  });
  Skeleton.refreshHud();
  Viewer.drawOverlay();
}

/**
 * Switching joint editing on ends drawing and forgets the bone to be drawn, so that a drag in the
 * viewer has one meaning. Switching it off leaves the drawing mode as it is.
 */
export function editJoints(on: boolean): void {
  Skeleton.editJoints = on;
  if (on) Object.assign(Skeleton, { drawMode: false, drawTarget: null });
  Skeleton.refreshHud();
  Renderer.request();
  Viewer.drawOverlay();
}

/**
 * The buttons for the near and far sides are disabled in the front view. The flags keep their
 * values there, so a button can be highlighted and disabled at the same time.
 */
const modeButtons = (skeleton: Layer): Button[][] => {
  const { view, hideFar, lockFar } = dataOf(skeleton);
  const off = view === "front";
  return [
    [
      {
        label: "Đảo bên",
        title: "Đổi bên gần / bên xa (3/4, nghiêng)",
        off,
        run: () => Skeleton.flipSide(skeleton),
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
        run: () => flip(skeleton, "hideFar", "Ẩn bên xa"),
      },
      {
        label: "Khóa bên xa",
        title: "Không bấm chọn được xương bên xa",
        on: lockFar,
        off,
        run: () => flip(skeleton, "lockFar", "Khóa bên xa"),
      },
    ],
  ];
};

const keyButtons = (skeleton: Layer): Button[][] => {
  // Only the first shortcut is shown in the tooltip. If none is assigned, `key` is undefined and
  // the brackets are left out.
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
        run: () => Skeleton.keyPose(skeleton),
      },
      {
        label: "Keyframe nhánh",
        title: branch + (key ? ` (${key})` : ""),
        off: !chosenBones(skeleton).length,
        // The button is disabled while no bone is chosen, since the chosen bones determine the
        // branch.
        run: () => void Skeleton.keyBranch(skeleton),
      },
    ],
  ];
};

/** Builds the panel for a skeleton. It is rebuilt at each refresh. */
export function buildPanel(skeleton: Layer): HTMLElement[] {
  // Returns early, so that the list and the buttons aren't built for a collapsed panel.
  if (isFolded.panel(skeleton)) return [head(skeleton)];
  const bones = h(
    "button",
    { class: "skel-list-head", type: "button", onclick: () => fold("bones", skeleton) },
    `${arrow("bones", skeleton)} Danh sách xương`,
  );
  // Collapsing the list removes only its rows; its heading stays so that the user can expand it
  // again.
  return [
    head(skeleton),
    h("div", null, buttonRows(modeButtons(skeleton))),
    bones,
    ...(isFolded.bones() ? [] : [boneList(skeleton)]),
    h("p", { class: "hint skel-hint" }, hintFor(skeleton)),
    h("div", null, buttonRows(keyButtons(skeleton))),
  ];
}
