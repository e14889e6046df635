/** Project files: saving, opening, relinking missing media, and importing one project into another. */

import { App } from "../../core/app";
import type { ProjectFileApi } from "../../core/ports";
import { commands, fileHandlers } from "../../core/registry";
import { ProjectFile } from "./api";
import { building } from "./build";
import { merging } from "./merge";
import { opening } from "./open";
import { progress } from "./progress";
import { reading } from "./read";
import { anyMissing, relinking } from "./relink";
import { saving } from "./save";
import { sources } from "./sources";
import { state } from "./work";

const members: ProjectFileApi = {
  ...state,
  ...building,
  ...reading,
  ...sources,
  ...saving,
  ...opening,
  ...relinking,
  ...merging,
  ...progress,
};
Object.assign(ProjectFile, members);

const category = "Tệp";

commands.add({
  id: "project.saveAs",
  menu: ["file", 31],
  label: "Lưu thành...",
  shortcut: "Ctrl+Shift+S",
  category,
  run: () => ProjectFile.save(true),
});
commands.add({
  id: "project.relink",
  menu: ["file", 32],
  label: "Liên kết lại media thiếu...",
  category,
  enabled: anyMissing,
  run: () => ProjectFile.relink(),
});

fileHandlers.add({
  id: "svl",
  accept: ".kivrel,.svl",
  test: (file) => App.Formats.isProjectName(file.name),
  handle: (file, options) => ProjectFile.handleSvl(file, options),
});
