/*
 * Adds three commands to the help menu, which open the lists of shortcuts and plugins and the
 * About dialog; only the shortcut list has a key by default.
 */
import type { MenuPlace } from "../../core/defs";
import { commands } from "../../core/registry";
import { aboutDialog } from "./about";
import { pluginsDialog } from "./plugins";
import { shortcutsDialog } from "./shortcuts";
import "./help.css";

const help = (id: string, menu: MenuPlace, label: string, run: () => void, shortcut?: string) =>
  commands.add({ id, menu, label, shortcut, category: "Trợ giúp", run });

help("help.shortcuts", ["help", 10], "Phím tắt", shortcutsDialog, "F1");
help("help.plugins", ["help", 20], "Plugin đã nạp", pluginsDialog);
help("help.about", ["help", 30, "line"], "Giới thiệu", aboutDialog);
