/** Lip sync: measures recorded speech and writes keyframes that show the matching mouth picture at each time. */

import { commands } from "../../../core/registry";
import { LipSync } from "../lip-sync-api";
import { classify } from "./classify";
import { dialog } from "./dialog";
import { features } from "./features";
import { running } from "./run";
import { shapes } from "./shapes";
import "./lip-sync.css";

Object.assign(LipSync, { features, classify, dialog }, shapes, running);

commands.add({
  id: "lipsync.auto",
  menu: ["layer", 67.8],
  layerMenu: ["rig", 52],
  label: "Tự khớp khẩu hình (lip-sync)...",
  category: "Lớp",
  contexts: ["layer"],
  run: () => LipSync.dialog(),
});
