/** Track mattes and clipping masks, which show a layer only where another layer is. */

import { commands, plugins, sections } from "../../../core/registry";
import { commitWorks } from "../../../model/history/api";
import { documentUpgrades } from "../../../model/project/api";
import "./matte.css";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { headCells, type TimelineView } from "../../../panels/timeline/api";
import { UI } from "../../../ui/api";
import { Matte } from "../matte-api";
import { controls, modeOf } from "./controls";
import { edits, tidyMattes } from "./edits";
import { buildSection } from "./section";
import { looking, mattesIn } from "./sources";

const MODES = [
  ["alpha", "Alpha (độ mờ của khuôn)"],
  ["alphaInv", "Alpha đảo"],
  ["luma", "Luma (độ sáng của khuôn)"],
  ["lumaInv", "Luma đảo"],
] as const;
const MODE_SHORT = { alpha: "Alpha", alphaInv: "Alpha đảo", luma: "Luma", lumaInv: "Luma đảo" };

Object.assign(Matte, { MODES, MODE_SHORT }, looking, edits, controls);

documentUpgrades.add({ id: "matte-eye", run: (comps) => void Matte.migrate(comps) });
// This work must come after the rules for timeline rows (order 90), which may choose another clip as a layer's matte.
commitWorks.add({ id: "matte", order: 95, begin: () => mattesIn(App.project), run: tidyMattes });

/** Tells how many clips use each matte. Out of date as soon as the timeline is drawn again. */
interface MatteCounts {
  tl: TimelineView;
  /** Value of `tl.renders` when the clips were counted. It rises each time the timeline is drawn. */
  renders: number;
  /** For each matte, by its id: the number of clips that use it. */
  counts: ReadonlyMap<string, number>;
}

/**
 * For each list of layers: how many of them use each matte. This is a `WeakMap`, so that the browser can free closed
 * projects.
 */
const cachedCounts = new WeakMap<readonly Layer[], MatteCounts>();

/**
 * Counts how many clips use each clip as their matte. Returns the counts by clip id. All rows of the timeline need
 * them, so they are cached until the timeline is drawn again.
 */
function matteCountsIn(tl: TimelineView): ReadonlyMap<string, number> {
  const { renders } = tl;
  const { layers } = App.project;
  const cached = cachedCounts.get(layers);
  if (cached?.tl === tl && cached.renders === renders) return cached.counts;
  const counts = new Map<string, number>();
  for (const { matte } of layers) if (matte) counts.set(matte.src, (counts.get(matte.src) ?? 0) + 1);
  cachedCounts.set(layers, { tl, renders, counts });
  return counts;
}

headCells.add({
  id: "matte",
  order: 120,
  shows({ clip, tl }) {
    const source = Matte.srcOf(clip);
    return [clip.id, modeOf(clip), source?.name, source?.visible, matteCountsIn(tl).get(clip.id)].join();
  },
  build: ({ clip }) => Matte.cell(clip),
});

sections.add({
  id: "matte",
  title: "Khuôn (Track Matte / Clipping mask)",
  order: 15,
  collapsed: true,
  build: buildSection,
});

const selected = () => App.getSelectedLayers();
const anyMatted = () => selected().some((layer) => layer.matte);
let order = 0;

function command(id: string, label: string, run: () => unknown, more = {}): void {
  commands.add({
    id: `matte.${id}`,
    label,
    category: "Lớp",
    contexts: ["layer"],
    layerMenu: ["masks", 100 + order],
    menu: order === 0 ? ["layer", 70, "line"] : ["layer", 70 + order],
    enabled: anyMatted,
    run,
    ...more,
  });
  order++;
}

function clip(): void {
  const count = Matte.quick(selected());
  if (count) UI.toast(`Đã tạo clipping mask cho ${count} clip (khuôn = hàng ngay dưới)`);
  else UI.toast("Không có hàng nào bên dưới để làm khuôn", "warn");
}

command("quick", "Tạo clipping mask (dùng hàng bên dưới làm khuôn)", clip, {
  shortcut: "Ctrl+Alt+G",
  icon: "matte",
  enabled: () => selected().length > 0,
});
command("release", "Bỏ khuôn / clipping mask", () => Matte.release(selected()), {
  shortcut: "Ctrl+Alt+Shift+G",
});
for (const [mode, label] of MODES) {
  command(`mode.${mode}`, `Khuôn: ${label}`, () => Matte.setProp(selected(), "mode", mode, "Kiểu khuôn"), {
    checked: () => Boolean(selected()[0]?.matte) && modeOf(selected()[0]!) === mode,
  });
}
command("toggleHide", "Khuôn: bật / tắt con mắt của lớp khuôn", () => Matte.toggleSrcEye(selected()));

plugins.add({
  id: "matte",
  name: "Khuôn / Clipping mask",
  description: "Alpha, Alpha đảo, Luma và Luma đảo; Ctrl+Alt+G dùng hàng ngay dưới làm khuôn.",
});
