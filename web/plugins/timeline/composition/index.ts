/*
 * Connects nested compositions to the rest of the editor at load time. It installs
 * App.addCompLayer, which puts one composition into another as a layer, and registers the commands
 * to pre-compose, open, leave and create compositions. The commands read the selection and the
 * navigation path afresh on each call and leave the changes to Project, so no state is kept here.
 * The path bar above the viewer is added later, when the composition plugin is initialised.
 */
import { App } from "../../../core/app";
import { commands, plugins } from "../../../core/registry";
import { Project, type ProjectApi } from "../../../model/project/api";
import { mayEnter, openableComp } from "../../../model/project/nesting";
import { UI } from "../../../ui/api";
import { addToViewer } from "./crumbs";
import { openPrecompose } from "./precompose";

declare module "../../../core/app" {
  interface Namespaces {
    PrecompSplit: Pick<ProjectApi, "cloneComp">;
  }
}

// Returns null without starting an edit if the composition has no data or mayEnter refuses it.
// Without `start`, the layer begins at the playhead's time at the moment of the call.
App.addCompLayer = (compId, start = App.state.time) => {
  const nested = Project.getCompData(compId)?.comp;
  if (!nested || !mayEnter(compId)) return null;
  return App.edit(`Thêm bố cục "${nested.name}"`, () =>
    Project.addLayer("comp", { compId, start, dur: nested.duration }),
  );
};

/**
 * Takes the first selected layer that openableComp accepts. With several nested compositions
 * selected, the command opens just that one.
 */
const nestedClip = () => App.getSelectedLayers().find(openableComp);

commands.add({
  id: "layer.precompose",
  menu: ["layer", 66, "line"],
  layerMenu: ["nesting", 10],
  label: "Pre-compose (gom lớp thành bố cục)...",
  shortcut: "Ctrl+Shift+C",
  category: "Lớp",
  contexts: ["layer"],
  enabled: () => App.state.selection.length > 0,
  explains: true,
  run: openPrecompose,
});
commands.add({
  id: "comp.openSelected",
  menu: ["layer", 67],
  layerMenu: ["nesting", 30],
  label: "Mở bố cục của lớp (nhấp đúp)",
  category: "Lớp",
  contexts: ["layer"],
  enabled: () => !!nestedClip(),
  run() {
    const layer = nestedClip();
    if (layer?.data.compId) Project.openComp(layer.data.compId, { fromLayer: layer });
  },
});
commands.add({
  id: "comp.up",
  menu: ["comp", 6],
  label: "Quay về bố cục cha",
  category: "Bố cục",
  icon: "chevron",
  // The path begins with the root composition, so a length of 1 means that there is no parent to
  // return to.
  enabled: () => App.project.nav.length > 1,
  run: () => Project.closeComp(),
});
commands.add({
  id: "comp.new",
  menu: ["comp", 5],
  label: "Bố cục mới (rỗng)...",
  category: "Bố cục",
  run() {
    App.edit("Tạo bố cục", () => Project.createComp());
    UI.toast("Đã tạo bố cục mới trong bảng Dự án. Nhấp đúp để mở, nút ＋ để thêm vào timeline.", "ok");
  },
});

App.PrecompSplit = { cloneComp: Project.cloneComp };
plugins.add({
  id: "precomp-split",
  name: "Chia tách bố cục lồng cắt luôn lớp bên trong — v1.17.18",
  description:
    "Chia tách lớp comp: mỗi mảnh có bố cục con riêng, chỉ chứa phần trước / sau điểm cắt (1 bước hoàn tác).",
});
plugins.add({
  id: "composition",
  name: "Bố cục lồng (Pre-compose)",
  description: "Pre-compose, mở bố cục con, breadcrumb, danh sách bố cục.",
  init: addToViewer,
});
