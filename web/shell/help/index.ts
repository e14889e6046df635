import { App } from "../../core/app";
import { aboutDialog } from "./about";
import { pluginsDialog } from "./plugins";
import { shortcutsDialog } from "./shortcuts";
import "./help.css";

const help = (id: string, label: string, run: () => void, shortcut?: string) =>
  App.registerCommand({ id, label, shortcut, category: "Trợ giúp", run });

help("help.shortcuts", "Phím tắt", shortcutsDialog, "F1");
help("help.plugins", "Plugin đã nạp", pluginsDialog);
help("help.about", "Giới thiệu", aboutDialog);
