/** The buttons of the touch bar, which replace keys of the keyboard. */
import { App } from "../../../../core/app";
import { commands } from "../../../../core/registry";
import { isPaintable } from "../../../../layers/drawing/api";
import { History } from "../../../../model/history/api";
import { Snap } from "../../../../panels/timeline/snap-state";
import { Viewer } from "../../../../panels/viewer/api";
import { UI } from "../../../../ui/api";
import type { TouchSettings } from "../../../../ui/touch";
import { type ModKey, Touch } from "../../touch-mode-api";
import { hideMods } from "./mods-panel";

/** Current appearance of a button on the touch bar. */
export interface ButtonState {
  /** Content of the button: names of icons, or texts. */
  shows?: readonly string[];
  title?: string;
  on?: boolean;
  disabled?: boolean;
  hidden?: boolean;
  /** Number of the button's current state, if the button has several states that look different. */
  mode?: number;
}

/**
 * The bar uses the object itself as the key of its button map and calls `state` on every refresh,
 * so `state` has to be quick and must not change anything.
 */
export interface BarButton {
  /** Name of the button's action, such as "undo". */
  act: string;
  /** Content of the button: names of icons, or texts. */
  shows: readonly string[];
  title: string;
  run(): void;
  /**
   * Returned fields replace `shows` and `title` above. Leave a field out to keep the default: an
   * explicit undefined would replace it too, because the bar merges both with a spread.
   */
  state?(): ButtonState;
}

/**
 * Returns a function, so that the command runs at the press and not while `BAR` is being built.
 */
const command = (id: string) => () => void App.runCommand(id);

/** Activates one modifier key for the next press and switches the other one off. */
function activateOnce(key: ModKey, other: ModKey): void {
  Touch.setMod(other, 0);
  // Any state but 0 goes to 0, so a key locked at 2 is switched off and not reduced to 1. With
  // Shift at 0 and Alt at 2, pressing "seladd" leaves Shift at 1 and Alt at 0.
  Touch.setMod(key, Touch.mods[key] ? 0 : 1);
}

/**
 * "tool" has no entry, so `nextFinger` falls back to "auto" and the cycle closes: auto, pan, tool,
 * auto.
 */
const NEXT_FINGER: Record<string, TouchSettings["finger"]> = { auto: "pan", pan: "tool" };
const FINGER_SIGNS = { auto: "☝", pan: "hand", tool: "☝✎" };
const fingerText = () => `Một ngón tay: ${Touch.fingerText()}`;

function nextFinger(): void {
  Touch.st.finger = NEXT_FINGER[Touch.st.finger] ?? "auto";
  Touch.save();
  // Comes after the change, so that the message names the new function and not the one just left.
  UI.toast(fingerText());
}

function toggleMulti(): void {
  Touch.multi = !Touch.multi;
  // The bar doesn't listen to this event. The button lights up because the bar refreshes after
  // each `run`, so code that sets `Touch.multi` elsewhere has to call `Touch.renderBar` to show it
  // at once.
  App.emit("touch:multi", { on: Touch.multi });
}

/**
 * Indexed by `Snap.state()`, from 0 for off to 2. A further mode needs an entry here, since
 * undefined would replace the button's default content.
 */
const SNAP_SIGNS = [["magnet", "✕"], ["magnet"], ["magnet", "⇤"]];

function snapState(): ButtonState {
  const mode = Snap.state();
  const title = `Hút dính: ${Snap.NAMES[mode]} — bấm: Tắt → Dính → Hút dính`;
  return { on: mode > 0, mode, shows: SNAP_SIGNS[mode], title };
}

function rippleState(): ButtonState {
  // While `App.Ripple` is missing, the mode counts as 0 and the button stays visible but unlit.
  const mode = App.Ripple?.mode() ?? 0;
  // Modes 1 and 2 both light the button; the doubled sign marks mode 2, which is all rows.
  return { on: mode > 0, mode, shows: [mode === 2 ? "⇆⇆" : "⇆"] };
}

/** The buttons of the touch bar in their order. Null is a separator. */
export const BAR: readonly (BarButton | null)[] = [
  {
    act: "undo",
    shows: ["undo"],
    title: "Hoàn tác",
    run: command("edit.undo"),
    state: () => ({ disabled: !History.undoStack.length }),
  },
  {
    act: "redo",
    shows: ["redo"],
    title: "Làm lại",
    run: command("edit.redo"),
    state: () => ({ disabled: !History.redoStack.length }),
  },
  { act: "prev", shows: ["prev"], title: "Lùi 1 khung hình", run: command("time.prev") },
  {
    act: "play",
    shows: ["play"],
    title: "Phát / Tạm dừng",
    run: command("play.toggle"),
    state: () => ({ shows: [App.state.playing ? "pause" : "play"] }),
  },
  { act: "next", shows: ["next"], title: "Tiến 1 khung hình", run: command("time.next") },
  null,
  {
    act: "seladd",
    shows: ["+▭"],
    title: "Cộng vùng chọn (Shift 1 lần) — thao tác chọn kế tiếp sẽ CỘNG thêm",
    run: () => activateOnce("shift", "alt"),
    // Also lit at 2, when the key was locked in the panel of on-screen keys.
    state: () => ({ on: Touch.mods.shift > 0 }),
  },
  {
    act: "selsub",
    shows: ["−▭"],
    title: "Trừ vùng chọn (Alt 1 lần) — thao tác chọn kế tiếp sẽ TRỪ bớt",
    run: () => activateOnce("alt", "shift"),
    state: () => ({ on: Touch.mods.alt > 0 }),
  },
  { act: "desel", shows: ["deselect"], title: "Bỏ chọn vùng (Ctrl+D)", run: command("sel.deselect") },
  {
    act: "alock",
    shows: ["α", "lock"],
    title: "Khóa alpha lớp vẽ đang chọn: vẽ chỉ tô lên phần đã có nét, không tràn ra ngoài (phím /)",
    run: () => App.QuickDraw?.toggleAlphaLock(),
    state() {
      const layer = App.getSelectedLayer();
      return { hidden: !isPaintable(layer), on: Boolean(layer?.alphaLock) };
    },
  },
  {
    act: "copyj",
    shows: ["copyattr"],
    title: "Sao chép vùng chọn sang lớp mới (Ctrl+J)",
    run: command("sel.copyToLayer"),
  },
  {
    act: "freeze",
    shows: ["freeze"],
    title: "Dừng hình (Freeze Frame) tại đầu phát",
    run: command("layer.freeze"),
  },
  {
    act: "snap",
    shows: ["magnet"],
    title: "Hút dính: Tắt → Dính → Hút dính (cắt / xóa clip xong tự dồn sát các clip phía sau cùng hàng)",
    run: command("timeline.snap"),
    state: snapState,
  },
  {
    act: "ripple",
    shows: ["⇆"],
    title: "Ripple: Tắt → 1 hàng → Tất cả hàng",
    run: command("timeline.ripple"),
    state: rippleState,
  },
  null,
  {
    act: "finger",
    shows: ["☝"],
    title: "Một ngón tay: Tự động / Kéo khung xem / Dùng công cụ",
    run: nextFinger,
    state: () => ({ shows: [FINGER_SIGNS[Touch.st.finger] ?? "☝"], title: fingerText() }),
  },
  {
    act: "mods",
    shows: ["⇧⌃⌥"],
    title: "Hiện / ẩn cụm phím ảo Shift / Ctrl / Alt",
    // The argument is the new value: while the keys are shown, `modsHidden` is false and this
    // passes true.
    run: () => hideMods(!Touch.st.modsHidden),
    state: () => ({ on: !Touch.st.modsHidden }),
  },
  {
    act: "del",
    shows: ["trash", "Xóa"],
    title:
      "Xóa mục đang chọn (như phím Delete): keyframe / lớp / clip / đỉnh mặt nạ / điểm ảnh trong vùng chọn",
    run: () => Touch.deleteSelected?.(),
    // A missing `canDelete` counts as nothing to delete: the call gives undefined, and its
    // negation disables the button.
    state: () => ({ hidden: !Touch.deleteSelected, disabled: !Touch.canDelete?.() }),
  },
  {
    act: "multi",
    shows: ["☑ Chọn nhiều"],
    title: "Chọn nhiều: BẬT => chạm keyframe / lớp sẽ thêm hoặc bớt (như Shift+bấm), kéo quét sẽ cộng thêm",
    run: toggleMulti,
    state: () => ({ on: Touch.multi }),
  },
  {
    act: "locksel",
    shows: ["lock", "Khóa chọn"],
    title:
      "Khóa chọn: BẬT => chạm lớp khác trên khung xem KHÔNG đổi lớp đang chọn (kéo luôn dời lớp đang chọn)",
    run: command("select.lockSel"),
    // Checked again at every refresh, so the button appears at the first refresh after the command
    // is registered.
    state: () => ({ hidden: !commands.has("select.lockSel"), on: Boolean(App.state.lockSel) }),
  },
  {
    act: "selall",
    shows: ["▦ Chọn tất cả"],
    title: "Chọn tất cả keyframe đang hiện trên timeline (không có keyframe => chọn tất cả lớp)",
    run: () => Touch.selectAllKeys?.(),
    state: () => ({ hidden: !Touch.selectAllKeys }),
  },
  { act: "fit", shows: ["fit"], title: "Vừa khung xem (xoay về 0°)", run: () => Viewer.fit() },
  {
    act: "more",
    shows: ["more"],
    title: "Cài đặt chế độ iPad",
    run: () => Touch.settingsDialog?.(),
    state: () => ({ hidden: !Touch.settingsDialog }),
  },
];
