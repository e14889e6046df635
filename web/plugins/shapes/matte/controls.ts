/*
 * Builds the matte button in a timeline row with its tooltip and popup menu, and lets the user
 * drag from the button to choose a matte. A press goes to `dragToMatte`, which leaves the tracking
 * to `App.Parenting` and then either opens the menu or sets the matte. Nothing is stored here: the
 * state is read from the layers, and changes go through `Matte`, into which `controls` is merged.
 */
import { App } from "../../../core/app";
import type { PopupMenuItem } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { iconEl } from "../../../ui/icons";
import { Matte, type MatteApi } from "../matte-api";

/** If the pointer moves by no more than this number of pixels, a press counts as a click and not as a drag. */
const MAX_CLICK_PX = 4;
const REFUSED_TEXT = "Không thể dùng clip đó làm khuôn (chính nó hoặc vòng lặp)";

/**
 * Also returns "alpha" for a layer without a matte, so a caller that must tell the two apart has
 * to check `matte` too, as the menu's check marks do.
 */
export const modeOf = (layer: Layer | null): string => layer?.matte?.mode || "alpha";

/** Returns the layers to which an action on a layer applies: the whole selection if the layer is selected. */
export function affectedLayers(layer: Layer | null): Layer[] {
  const selected = App.getSelectedLayers();
  if (!layer) return [];
  return selected.some(({ id }) => id === layer.id) ? selected : [layer];
}

/**
 * A clip's own matte comes first: if the clip has a matte and also serves as one, only the former
 * is described.
 */
function tip(layer: Layer): string {
  const source = Matte.srcOf(layer);
  const uses = Matte.users(layer).length;
  if (source) {
    const eye = source.visible ? "khuôn đang hiện" : "khuôn đang tắt mắt";
    const mode = Matte.MODE_SHORT[modeOf(layer)];
    return `Khuôn: ${source.name} (${mode}, ${eye}) • kéo tới clip khác để đổi • bấm: menu`;
  }
  if (uses) {
    return `Clip này đang là KHUÔN cho ${uses} clip • kéo tới clip khác để dùng làm khuôn cho clip của hàng này`;
  }
  return "Khuôn (Track Matte): kéo thả tới clip dùng làm khuôn • bấm: menu • Ctrl+Alt+G = dùng hàng dưới";
}

/**
 * Draws a line from the button while the user drags it to the clip that becomes the matte. A click without dragging
 * calls `click`.
 */
export function dragToMatte(
  press: PointerEvent,
  id: string,
  button: HTMLElement,
  options: { click?(layer: Layer, x: number, y: number): void; warn?: boolean } = {},
): void {
  const layer = App.getLayer(id);
  // Returns before the event is stopped, so presses of other buttons still reach the handlers of
  // the row.
  if (press.button !== 0 || !layer) return;
  press.stopPropagation();
  press.preventDefault();
  App.Parenting?.whip(press, layer, button, {
    can: Matte.can,
    // `Matte.can` is asked only about the dragged layer. If three layers are selected, all three
    // go to `Matte.set`, which skips those that can't take this matte.
    done(target, { clientX, clientY }, distance) {
      // The layer is looked up again by its id, because it may be gone by the end of the drag.
      const now = App.getLayer(id);
      if (!now) return;
      if (distance < MAX_CLICK_PX) options.click?.(now, clientX, clientY);
      else if (target && Matte.can(now, target)) Matte.set(affectedLayers(now), target);
      else if (target && options.warn) UI.toast(REFUSED_TEXT, "warn");
    },
  });
}

export const controls = {
  cell(layer) {
    // A clip can have both marks, which gives "matted source"; without any it gets "dim".
    const marks = [Matte.srcOf(layer) && "matted", Matte.users(layer).length > 0 && "source"].filter(Boolean);
    const button = util.h(
      "button",
      {
        class: `tl-ib whip matte ${marks.join(" ") || "dim"}`,
        type: "button",
        tabindex: -1,
        draggable: "false",
        title: tip(layer),
      },
      iconEl("matte", 14),
    );
    button.addEventListener("pointerdown", (press) =>
      dragToMatte(press, layer.id, button, { click: Matte.menu, warn: true }),
    );
    return button;
  },

  menu(layer, x, y) {
    // The actions below apply to the selection, so it must contain this layer. A larger selection
    // that includes it is kept.
    if (!App.state.selection.includes(layer.id)) App.setSelection([layer.id]);
    const selected = App.getSelectedLayers;
    const has = () => Boolean(layer.matte);
    const source = Matte.srcOf(layer);
    const modes = Matte.MODES.map(
      ([value, label]): PopupMenuItem => ({
        label,
        enabled: has,
        checked: () => has() && modeOf(layer) === value,
        run: () => void Matte.setProp(selected(), "mode", value, "Kiểu khuôn"),
      }),
    );
    UI.popupMenu(
      [
        {
          label: "Tạo clipping mask (dùng hàng bên dưới)",
          shortcut: "Ctrl+Alt+G",
          enabled: () => Matte.below(layer) !== null,
          run: () => void Matte.quick(selected()),
        },
        { separator: true },
        ...modes,
        { separator: true },
        {
          label: "Hiện lớp khuôn (con mắt)",
          enabled: () => source !== null,
          checked: () => Boolean(source?.visible),
          run: () => void Matte.toggleSrcEye(selected()),
        },
        {
          label: "Bỏ khuôn",
          shortcut: "Ctrl+Alt+Shift+G",
          enabled: has,
          run: () => void Matte.release(selected()),
        },
      ],
      x,
      y,
    );
  },
} satisfies Partial<MatteApi>;
