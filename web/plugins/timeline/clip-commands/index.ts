/*
 * Registers commands for the selected clips and their rows, and for the timeline's view. Most of
 * them hand the work to the timeline panel through `App.Timeline?.`, so they do nothing while it
 * is absent. Marking rows as shy changes the clips inside an edit, whereas hiding those rows is a
 * setting of the composition that is changed directly. The texts of the snap button are computed
 * from the current snap state each time they are asked for.
 */
import { App } from "../../../core/app";
import type { CommandDef } from "../../../core/defs";
import { commands } from "../../../core/registry";
import { History } from "../../../model/history/api";
import type { SnapState } from "../../../panels/timeline/api";
import { Snap } from "../../../panels/timeline/snap-state";
import { Keyboard } from "../../../shell/keyboard/api";
import { UI } from "../../../ui/api";

const TIPS: Record<SnapState, string> = {
  0: "Hút dính: TẮT — bấm để chuyển sang Dính",
  1: "Hút dính: DÍNH — kéo clip lại gần thì mới dính; bấm để chuyển sang Hút dính",
  2: "Hút dính: HÚT DÍNH — dính khi kéo + cắt / xóa clip xong các clip phía sau cùng hàng tự dồn sát lại; bấm để tắt",
};
const SHORT: Record<SnapState, string> = { 0: "Hút dính: Tắt", 1: "Dính", 2: "Hút dính" };

const anySelected = () => App.state.selection.length > 0;
/**
 * The flag may be unset, which counts as not hiding.
 */
const hidesShy = () => App.project.comp.shyHide === true;

/**
 * The palette opens at the mouse pointer and acts on all selected clips, but it gets just the row
 * of the first one.
 */
function openPalette(): void {
  const layers = App.getSelectedLayers();
  const { x, y } = Keyboard.mouse;
  const ids = layers.map((layer) => layer.id);
  App.Timeline?.openPalette(ids, x, y, layers[0]?.row);
}

/**
 * Marks the rows of all selected clips as "shy", so that the timeline can hide them. If all rows are already marked,
 * removes the marks.
 */
function toggleShy(): void {
  // The mark is stored on clips, not on rows. So all clips of the affected rows are changed,
  // including those that aren't selected.
  const rows = new Set(App.getSelectedLayers().map((layer) => layer.row));
  App.edit("Shy hàng", () => {
    const clips = App.project.layers.filter((layer) => rows.has(layer.row));
    // Mixed rows become shy first: if two of three clips are marked, this call marks the third and
    // the next call clears all three.
    const shy = !clips.every((clip) => clip.shy);
    for (const clip of clips) clip.shy = shy;
  });
}

function snapEffect(state: SnapState): string {
  if (state === 0) return "";
  if (state === 1) return " — kéo clip lại gần thì mới dính";
  // Mode 2 makes all rows close up instead of just the clip's own row, so the message has to say
  // so.
  const all = App.Ripple?.mode() === 2 ? " (Ripple Tất cả hàng: mọi hàng cùng lùi)" : "";
  return ` — cắt / xóa clip xong các clip phía sau CÙNG HÀNG tự dồn sát lại${all}`;
}

function cycleSnap(): void {
  const state = Snap.cycle();
  const name = Snap.NAMES[state]!.toUpperCase();
  UI.toast(`Hút dính: ${name}${snapEffect(state)} (giữ Alt khi kéo = đảo tạm thời)`);
}

/**
 * Switches whether the timeline hides rows that are marked as "shy". This only changes the view, so it is saved but
 * isn't an undo step.
 */
function toggleShyHide(): void {
  // The flag must change first, because the calls below cause others to look at the new state.
  App.project.comp.shyHide = !hidesShy();
  App.markDirty();
  History.announce({ source: "timeline", shy: true });
  App.Timeline?.render();
  // The command itself stays registered. What has changed is the result of its `checked`, so the
  // event names this command.
  App.emit("registry:changed", { kind: "command", id: "timeline.shyHide" });
}

declare module "../../../core/events" {
  interface ProjectChange {
    /** Set if the change affects only whether the timeline hides rows that the user has marked as "shy". */
    shy?: boolean;
  }
}

/**
 * Fills in what the layer commands have in common. The type forbids a definition to set these
 * three fields itself.
 */
const ofLayer = (def: Omit<CommandDef, "category" | "contexts" | "enabled">) =>
  commands.add({ category: "Lớp", contexts: ["layer"], enabled: anySelected, ...def });

ofLayer({
  id: "layer.rename",
  menu: ["layer", 24, "line"],
  layerMenu: ["top", 50],
  label: "Đổi tên clip đang chọn",
  shortcut: "Enter",
  when: anySelected,
  // The `!` relies on `enabled`, which requires a selection.
  run: () => App.Timeline?.renameClip(App.getSelectedLayer()!.id),
});
ofLayer({
  id: "layer.renameRow",
  menu: ["layer", 25],
  layerMenu: ["rows", 40],
  label: "Đổi tên hàng",
  run: () => App.Timeline?.renameRow(App.getSelectedLayer()!.row!),
});
ofLayer({
  id: "layer.labelColor",
  menu: ["layer", 26],
  layerMenu: ["rows", 50],
  label: "Màu nhãn...",
  icon: "palette",
  run: openPalette,
});
ofLayer({
  id: "layer.toggleShy",
  menu: ["layer", 27],
  layerMenu: ["rows", 30],
  label: "Shy: giấu / hiện hàng của clip đang chọn",
  icon: "shy",
  run: toggleShy,
});

const category = "Timeline";
commands.add({
  id: "timeline.snap",
  menu: ["layer", 28, "line"],
  label: "Hút dính: Tắt → Dính → Hút dính (tự dồn khi cắt / xóa)",
  shortcut: "N",
  category,
  toolbar: "timeline",
  icon: "magnet",
  order: 40,
  // A getter, so that the short label follows the snap state instead of keeping the one from
  // registration.
  get short() {
    return SHORT[Snap.state()];
  },
  title: () => `${TIPS[Snap.state()]} (giữ Alt khi kéo = đảo tạm thời dính / không dính)`,
  state: () => Snap.state(),
  // States 1 and 2 both count as on; `state` tells them apart.
  checked: () => Snap.state() > 0,
  run: cycleSnap,
});
commands.add({
  id: "timeline.shyHide",
  menu: ["layer", 29],
  label: "Giấu lớp: ẩn các hàng shy khỏi danh sách (vẫn hiển thị trong video)",
  category,
  toolbar: "timeline",
  icon: "shy",
  short: "Giấu lớp",
  order: 41,
  checked: hidesShy,
  run: toggleShyHide,
});
commands.add({
  id: "timeline.fit",
  menu: ["view", 40],
  label: "Timeline vừa cả thời lượng bố cục",
  shortcut: "Shift+Z",
  category,
  enabled: () => !!App.Timeline,
  run: () => App.Timeline?.fit(),
});
