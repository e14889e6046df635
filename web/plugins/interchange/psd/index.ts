/** Imports PSD documents as pictures or compositions, and exports compositions as layered PSD documents. */
import { App } from "../../../core/app";
import { commands, fileHandlers, plugins } from "../../../core/registry";
import { Media } from "../../../engine/media/api";
import { Project } from "../../../model/project/api";
import { PSD, PsdExport } from "../psd-api";
import { exporting } from "./export";
import { importing } from "./import";

Object.assign(PSD, importing);
Object.assign(PsdExport, exporting);

const ACCEPT = ".psd,.psb";

fileHandlers.add({
  id: "psd",
  order: 10,
  accept: ACCEPT,
  test: ({ name, type }) => /\.ps[db]$/i.test(name) || type === "image/vnd.adobe.photoshop",
  handle: (file, options) => PSD.handle(file, options),
});

const category = "Tệp";

commands.add({
  id: "project.importPsd",
  menu: ["file", 41],
  label: "Nhập PSD (Photoshop)...",
  category,
  toolbar: "main",
  order: 13,
  icon: "layers",
  async run() {
    const files = await App.pickFiles("file-import-psd", ACCEPT, false);
    if (files.length) await App.importFiles(files, { add: true });
  },
});
commands.add({
  id: "export.psd",
  menu: ["file", 54],
  label: "Xuất PSD...",
  category,
  run: () => PsdExport.dialog(),
});

const holdsLayers = (group: string) =>
  Media.list().some((item) => item.group === group && item.psd && !item.psd.flat);
const showsLayers = (group: string) => holdsLayers(group) || !Media.groupComp(group);

/**
 * Adds two actions for a group in the project panel. Only one of them is shown: the second for groups that belong to
 * an imported project, the first for all others.
 */
Media.groupActions.push(
  {
    id: "psd",
    label: "+ Timeline",
    title: "Thêm tất cả lớp của nhóm này vào timeline",
    show: showsLayers,
    run: (group) => void PSD.addGroup(group),
  },
  {
    id: "project",
    label: "+ Timeline",
    title: "Thêm bố cục của tệp .svl này vào timeline (tại đầu phát)",
    show: (group) => !showsLayers(group),
    run(group) {
      const compId = Media.groupComp(group);
      const layer = compId && Project.addCompItem({ compId }, App.state.time);
      if (layer) App.setSelection([layer.id]);
    },
  },
);

plugins.add({
  id: "psd-export",
  name: "Xuất PSD — v1.11",
  description: "Xuất bố cục tại khung hiện tại ra .psd (từng lớp / gộp), giữ tên, nhóm, pivot rig.",
});
