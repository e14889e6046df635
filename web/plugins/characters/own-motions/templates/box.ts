/*
 * Builds the folding panel from which built-in and stored motions are applied, and stored ones
 * deleted. `presetsBox` creates the element and `paint` fills it; each change of folding or of the
 * stored motions rebuilds the whole content instead of patching it. The folding state and the
 * current element are module variables, so `refreshPresetsPaint` can redraw from outside. The
 * option fields change the shared `presetOpts`, while a chip passes just the motion's id to
 * `App.CharRig`'s companion `App.CharLib`.
 */
import "./box.css";
import { App } from "../../../../core/app";
import { util } from "../../../../core/util";
import { UI } from "../../../../ui/api";
import { iconEl } from "../../../../ui/icons";
import type { CustomMotion } from "../../own-motions-api";
import { ampCtl, keepInside, loopsField, speedField, tapButton } from "../fields";
import { chooseArm, chooseFacing, presetOpts } from "./options";
import { loadCustomMotions } from "./store";

const { h } = util;

const HINT =
  "Chọn nhân vật đã rig hoặc lớp Bộ xương, chọn Hướng mặt (Phải / Trái) và Tay (Tự động / Trái / Phải), rồi bấm một mẫu " +
  'để áp tại đầu phát. "Lưu động tác" ghi vào thư viện máy này. Nhập / xuất gói .kivmotion (vẫn mở được .svlmotion cũ) ' +
  "để chia sẻ cử chỉ (gói mẫu tôn trọng Hướng mặt và Tay).";

/**
 * Minimum window height in pixels at which the box with motion templates is open from the beginning. On smaller
 * screens, the box would hide the cards below.
 */
const MIN_HEIGHT_TO_OPEN_PX = 900;
/**
 * Kept outside the element, so the folding survives repaints. The window is measured once, when
 * the module loads; resizing it later changes nothing here.
 */
let open = window.innerHeight >= MIN_HEIGHT_TO_OPEN_PX;
/**
 * The element from the latest `presetsBox` call. Until the first call it is null, and
 * `refreshPresetsPaint` does nothing.
 */
let box: HTMLElement | null = null;

/** Redraws the box with the motion templates in the library panel after the stored motions have changed. */
export const refreshPresetsPaint = (): void => {
  if (box) paint(box);
};

const choice = (title: string, options: [string, string][], value: string, set: (value: string) => void) => {
  const select = h(
    "select",
    { class: "f-input", title },
    ...options.map(([id, text]) => h("option", { value: id }, text)),
  );
  // Set after the options exist, because a select can only take a value that one of its options
  // has.
  select.value = value;
  select.addEventListener("change", () => set(select.value));
  return keepInside(select);
};

/** Keeps a label and its control on one line. */
const labelled = (label: string, control: HTMLElement) => h("label", { class: "cm-named" }, label, control);

/**
 * The selects start from `presetOpts`, so a repaint keeps the choices. `chooseFacing` and
 * `chooseArm` also write to local storage; loops, speed and strength start again at 1, 1 and 100
 * when the page loads.
 */
function optionsRow(): HTMLElement {
  const facing = choice(
    "Hướng mặt trên màn hình — cúi chào luôn cúi về phía này",
    [
      ["right", "Phải"],
      ["left", "Trái"],
    ],
    presetOpts.facing,
    chooseFacing,
  );
  const arm = choice(
    "Tay dùng cho cử chỉ một tay (vẫy, chỉ, ôm mặt…). Tự động = tay gần camera / theo hướng mặt",
    [
      ["auto", "Tự động"],
      ["L", "Tay trái"],
      ["R", "Tay phải"],
    ],
    presetOpts.arm,
    chooseArm,
  );
  return h(
    "div",
    { class: "cm-foot" },
    labelled("Lặp", loopsField(presetOpts, "Số lần lặp")),
    labelled("Tốc độ ×", speedField(presetOpts, "Tốc độ (× 1 = tốc độ gốc)")),
    labelled("Hướng mặt", facing),
    labelled("Tay", arm),
    ampCtl(presetOpts, "preset-amp"),
  );
}

const group = (label: string, chips: readonly HTMLElement[], extra?: HTMLElement) =>
  h(
    "div",
    { class: "cm-group" },
    h("div", { class: "cm-head" }, label, extra),
    h("div", { class: "cm-chips" }, ...chips),
  );

function builtinGroups(): HTMLElement[] {
  // Without `App.CharRig` or its motions both are empty, and the result is a single group without
  // chips.
  const { MOTIONS = {}, MOTION_GROUPS = [] } = App.CharRig ?? {};
  const groups = MOTION_GROUPS.length
    ? MOTION_GROUPS
    : [{ id: "all", label: "Mẫu", keys: Object.keys(MOTIONS) }];
  const chip = (id: string) => {
    const { label } = MOTIONS[id]!;
    const title = `Áp “${label}” tại đầu phát (1 bước Ctrl+Z)`;
    return tapButton({ class: "btn small", title }, label, () => App.CharLib?.applyBuiltinMotion?.(id));
  };
  // Skips ids that have no entry of their own in `MOTIONS`. `chip` relies on this, as it reads the
  // label without a check.
  return groups.map(({ label, keys }) =>
    group(label, keys.filter((id) => Object.hasOwn(MOTIONS, id)).map(chip)),
  );
}

async function removeMotion({ id, name }: CustomMotion): Promise<void> {
  if (!(await UI.confirm(`Xóa “${name}” khỏi thư viện?`, "Xóa", "Xóa động tác"))) return;
  // If the shorter list can't be stored, `removeCustomMotion` returns the old one. The id is then
  // still in it, and the success message is left out.
  const left = App.CharLib?.removeCustomMotion?.(id);
  refreshPresetsPaint();
  if (!left?.some((one) => one.id === id)) UI.toast(`Đã xóa “${name}”`);
}

async function removePack(packId: string, name: string, count: number): Promise<void> {
  const question = `Xóa gói “${name}” (${count} động tác) khỏi thư viện?`;
  if (!(await UI.confirm(question, "Xóa gói", "Xóa gói động tác"))) return;
  await App.CharLib?.removeMotionPack?.(packId);
  refreshPresetsPaint();
  // Reads the storage again instead of relying on the call above: the success message appears only
  // if no motion of the pack is left.
  if (!loadCustomMotions().some((one) => one.packId === packId)) UI.toast(`Đã xóa gói “${name}”`);
}

function customChip(motion: CustomMotion): HTMLElement {
  const { id, name } = motion;
  const title = `Áp động tác “${name}” tại đầu phát (1 bước Ctrl+Z). Hướng mặt và Tay đang chọn được áp dụng.`;
  const remove = { class: "cm-remove", title: "Xóa động tác đã lưu", "aria-label": "Xóa động tác đã lưu" };
  // A span holds two buttons side by side, since HTML doesn't allow one button inside another.
  return h(
    "span",
    { class: "cm-chip" },
    tapButton({ class: "btn small", title }, name, () => App.CharLib?.applyCustomMotion?.(id)),
    tapButton(remove, "×", () => void removeMotion(motion)),
  );
}

/**
 * Sorts the stored motions by pack, in the order in which each pack first appears. For example,
 * motions of the packs a, none, a, b give the user's own group with 1 chip, then a with 2 and b
 * with 1.
 */
function customGroups(): HTMLElement[] {
  const packs = new Map<string, CustomMotion[]>();
  for (const motion of loadCustomMotions()) {
    // Motions without a `packId` share one key, which becomes the user's own group.
    const key = motion.packId ?? "";
    packs.set(key, [...(packs.get(key) ?? []), motion]);
  }
  const own = group("Động tác của tôi", (packs.get("") ?? []).map(customChip));
  // Taken out so that the loop below sees only real packs, which get a button to delete them. The
  // own group has none and is shown first, even when empty.
  packs.delete("");
  const others = [...packs].map(([packId, motions]) => {
    // A key is only created together with a motion, so the first element exists. It provides the
    // name for the whole pack.
    const name = motions[0]!.packName || packId;
    const title = `Xóa cả gói “${name}” khỏi thư viện`;
    const props = { class: "cm-remove", title, "aria-label": title };
    const remove = tapButton(props, iconEl("trash", 12), () => void removePack(packId, name, motions.length));
    return group(name, motions.map(customChip), remove);
  });
  return [own, ...others];
}

const TOOLS: [label: string, title: string, command: string][] = [
  [
    "Lưu động tác…",
    "Lưu cử động hiện tại thành mẫu dùng lại được cho nhân vật / bộ xương khác, vào thư viện. Không có phím tắt.",
    "char.saveCustomMotion",
  ],
  [
    "Nhập gói (.kivmotion)",
    "Nhập gói động tác .kivmotion (cũng nhận .svlmotion). Gói trùng packId sẽ được cập nhật, không nhân bản.",
    "charlib.importMotionPack",
  ],
  [
    "Xuất gói (.kivmotion)",
    "Xuất các động tác đã lưu / đã nhập thành gói .kivmotion để chia sẻ.",
    "charlib.exportMotionPack",
  ],
];

function paint(element: HTMLElement): void {
  const toggle = h(
    "button",
    {
      type: "button",
      class: "cm-toggle",
      title: "Các cử động dựng sẵn — chọn nhân vật / bộ xương rồi bấm để áp tại đầu phát",
      // Flips the shared state and repaints the same element, which also replaces this button.
      onclick: () => {
        open = !open;
        paint(element);
      },
    },
    iconEl("chevron", 11),
    "Mẫu cử động dựng sẵn",
  );
  element.classList.toggle("open", open);
  // While folded, only the button is built; the stored motions aren't read until the box opens.
  if (!open) {
    element.replaceChildren(toggle);
    return;
  }
  const tools = TOOLS.map(([label, title, command]) =>
    tapButton({ class: "btn small", title }, label, () => App.runCommand(command)),
  );
  const body = h("div", { class: "cm-body" }, optionsRow(), ...builtinGroups(), ...customGroups());
  body.append(h("div", { class: "cm-chips" }, ...tools), h("p", { class: "hint" }, HINT));
  element.replaceChildren(toggle, body);
}

/** Creates the box of the library panel in which the user applies motion templates. */
export function presetsBox(): HTMLElement {
  box = h("div", { class: "cm-box" });
  paint(box);
  return box;
}
