import { App } from "../../../core/app";
import { commands, plugins } from "../../../core/registry";
import { Renderer } from "../../../engine/renderer/api";
import { commitWorks, History } from "../../../model/history/api";
import { Project } from "../../../model/project/api";
import type { AutoFitApi } from "../../../shell/api";
import { AutoFit } from "../auto-duration-api";
import { fitDuration, fitOf, rememberFittingComps, restoreFittingComps } from "./fit";

declare module "../../../core/events" {
  interface ProjectChange {
    /** Whether the automatic adaption of the composition's duration has made this change. */
    autoFit?: boolean;
  }
}

/**
 * Milliseconds to wait after a change before the composition's duration is adapted. Changes often follow each other
 * quickly, and adapting the duration once is enough.
 */
const SETTLE_MS = 60;

let running = false;
let timer: ReturnType<typeof setTimeout> | undefined;

const members: AutoFitApi = {
  isOn: (comp = App.project.comp) => comp?.autoFit === true,

  fitComp(comp = App.project.comp, layers = App.project.layers) {
    return !!comp && !!layers && AutoFit.isOn(comp) && fitDuration(comp, layers);
  },

  apply({ inTx = false } = {}) {
    if (running) return false;
    running = true;
    try {
      let changed = false;
      for (const { comp, layers } of Project.allComps()) changed = AutoFit.fitComp(comp, layers) || changed;
      if (changed && !inTx) {
        History.announce({ autoFit: true, structure: true });
        Renderer.request();
      }
      return changed;
    } finally {
      running = false;
    }
  },

  set(on) {
    App.edit(`Tự khớp thời lượng: ${on ? "Bật" : "Tắt"}`, () => {
      App.project.comp.autoFit = on;
      if (on) AutoFit.apply({ inTx: true });
      App.emit("comp:changed");
    });
    App.emit("registry:changed", { kind: "command", id: "comp.autoFit" });
  },
};
Object.assign(AutoFit, members);

/**
 * Adapts the durations of compositions after each edit, as part of the edit's undo step. `begin` runs before the edit
 * and remembers which compositions end together with their last clip. `run` receives these compositions after the
 * edit.
 */
commitWorks.add({
  id: "auto-duration",
  order: 20,
  begin: rememberFittingComps,
  run(fittingCompIds) {
    restoreFittingComps(fittingCompIds);
    if (AutoFit.apply({ inTx: true })) History.announce({ autoFit: true });
    rememberFittingComps();
  },
});

function needsFit(): boolean {
  return Project.allComps().some(({ comp, layers }) => {
    if (!AutoFit.isOn(comp)) return false;
    const { duration, hasContent, near } = fitOf(comp, layers);
    return hasContent && !near(duration, comp.duration);
  });
}

const busy = () => running || History.open > 0;

App.on("project:changed", ({ restored, reset, autoFit }) => {
  if (autoFit) App.emit("comp:changed");
  if (restored || reset) rememberFittingComps();
  if (busy() || restored || reset || autoFit) return;
  clearTimeout(timer);
  timer = setTimeout(() => {
    if (busy()) return;
    if (needsFit()) AutoFit.apply();
    rememberFittingComps();
  }, SETTLE_MS);
});

App.registerIcon(
  "autofit",
  '<path d="M4 4.5v15M20 4.5v15M7.5 12h9M10 9.5L7.5 12l2.5 2.5M14 9.5l2.5 2.5-2.5 2.5"/>',
);
commands.add({
  id: "comp.autoFit",
  menu: ["comp", 21],
  label: "Tự khớp thời lượng",
  category: "Bố cục",
  toolbar: "timeline",
  icon: "autofit",
  short: "Tự khớp thời lượng",
  order: 43,
  checked: () => AutoFit.isOn(),
  title: () =>
    `Tự khớp thời lượng: ${AutoFit.isOn() ? "Bật" : "Tắt"} — thời lượng bố cục theo lớp cuối (tăng và giảm). Lớp nền / trải đủ khung tự co giãn.`,
  run: () => AutoFit.set(!AutoFit.isOn()),
});
plugins.add({
  id: "auto-fit-duration",
  name: "Tự khớp thời lượng — v1.17.9",
  description:
    "Công tắc trên timeline và Cài đặt bố cục: thời lượng bố cục theo lớp cuối, lớp nền tự co giãn.",
});
