/*
 * Implements copying and pasting of clip attributes and registers the commands for it. A copy is
 * kept in a module variable, which both kinds of paste read, so a paste without an earlier copy
 * ends with a warning. The special paste only opens a dialog, which then calls the ordinary paste
 * with a choice of groups. Pasting runs one job per target layer inside a single edit, then
 * requests a new picture and tells the user the result.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { commands, plugins } from "../../../core/registry";
import { Renderer } from "../../../engine/renderer/api";
import { type AttributeClip, attributes } from "../../../model/attributes";
import { outermost } from "../../../model/project/carriers";
import { PLACE } from "../../../model/project/standing";
import { UI } from "../../../ui/api";
import { Attrs, type AttrsApi } from "../clip-attributes-api";
import { pasteDialog } from "./dialog";
import { PasteJob } from "./job";
import { putAttributes } from "./put";
import { isSource, takeAttributes } from "./take";

const NOTHING_COPIED = "Chưa sao chép thuộc tính nào (Ctrl+Alt+C)";

/**
 * Replaced by each successful copy. A paste leaves it in place, so one copy can be pasted many
 * times.
 */
let held: AttributeClip | null = null;

/**
 * The skipped names are shown only if at least one clip received something; with a count of 0 the
 * warning replaces them.
 */
function report(count: number, skipped: readonly string[]): void {
  if (!count) {
    UI.toast("Không có thuộc tính phù hợp để dán", "warn");
    return;
  }
  const left = skipped.length ? ` (bỏ qua: ${skipped.join(", ")})` : "";
  UI.toast(`Đã dán thuộc tính vào ${count} clip${left}`);
}

const members: AttrsApi = {
  // A getter, so that groups which are registered later are included too.
  get GROUPS() {
    return attributes.sorted();
  },
  hasClip: () => !!held,
  clip: () => held,

  copy(layer = App.getSelectedLayers()[0]) {
    if (!layer) {
      UI.toast("Hãy chọn một clip để sao chép thuộc tính", "warn");
      return null;
    }
    held = takeAttributes(layer);
    UI.toast(`Đã sao chép thuộc tính của "${layer.name}"`);
    App.emit("attrs:changed");
    return held;
  },

  paste(given = App.getSelectedLayers(), { groups, keyframes = true } = {}) {
    const clip = held;
    if (!clip) {
      UI.toast(NOTHING_COPIED, "warn");
      return 0;
    }
    const targets = given.filter((layer) => !isSource(layer, clip));
    if (!targets.length) {
      UI.toast("Hãy chọn (các) clip ĐÍCH khác clip nguồn rồi dán", "warn");
      return 0;
    }
    // Without `groups`, everything that the clip contains is wanted. With it, a group must be in
    // both sets.
    const wants = (group: string) => clip.groups.has(group) && (groups?.has(group) ?? true);
    // If one of the target layers is attached to another one, it already moves along and must not be moved a second
    // time.
    const placed = new Map<string, Layer[]>(
      PLACE.map((prop) => [prop, outermost(targets, App.state.time, prop)]),
    );
    // Groups outside `PLACE` have no entry in `placed`, so `?? true` lets them through for each
    // target. For a group in `PLACE`, a layer that isn't among the outermost ones is left out.
    // This is worked out before the edit, so earlier pastes in the same run can't influence it.
    const wantsFor = (layer: Layer) => (group: string) =>
      wants(group) && (placed.get(group)?.includes(layer) ?? true);
    const results = App.edit("Dán thuộc tính", () =>
      targets.map((layer) => putAttributes(new PasteJob(layer, clip, wantsFor(layer), keyframes))),
    );
    Renderer.request();
    const count = results.filter(({ done }) => done).length;
    report(
      count,
      results.flatMap(({ skipped }) => skipped),
    );
    return count;
  },

  pasteSpecial() {
    if (held) pasteDialog(held);
    else UI.toast(NOTHING_COPIED, "warn");
  },
};
// `Object.assign` would read `GROUPS` once and store that list. Copying the descriptors keeps the
// getter alive on the shared object.
Object.defineProperties(Attrs, Object.getOwnPropertyDescriptors(members));

const shared = { category: "Chỉnh sửa", contexts: ["layer"], explains: true };
commands.add({
  id: "attrs.copy",
  menu: ["edit", 62, "line"],
  layerMenu: ["transform", 100],
  label: "Sao chép thuộc tính clip",
  shortcut: "Ctrl+Alt+C",
  icon: "copyattr",
  ...shared,
  enabled: () => App.getSelectedLayers().length > 0,
  run: () => Attrs.copy(),
});
commands.add({
  id: "attrs.paste",
  menu: ["edit", 63],
  layerMenu: ["transform", 110],
  label: "Dán thuộc tính vào clip đang chọn",
  shortcut: "Ctrl+Alt+V",
  ...shared,
  enabled: () => Attrs.hasClip(),
  run: () => Attrs.paste(),
});
commands.add({
  id: "attrs.pasteSpecial",
  menu: ["edit", 64],
  layerMenu: ["transform", 120],
  label: "Dán đặc biệt thuộc tính...",
  shortcut: "Ctrl+Alt+Shift+V",
  ...shared,
  enabled: () => Attrs.hasClip(),
  run: () => Attrs.pasteSpecial(),
});
plugins.add({
  id: "attributes",
  name: "Sao chép / dán thuộc tính",
  description: "Ctrl+Alt+C / V / Ctrl+Alt+Shift+V giữa các clip.",
});
