/*
 * Shows the registered plugins in a dialog, marks those that have an error, and adds how many
 * entries several registries hold. The list and the numbers are read anew at each opening.
 */
import { App } from "../../core/app";
import type { PluginDef } from "../../core/defs";
import { plugins } from "../../core/registry";
import { util } from "../../core/util";
import { UI } from "../../ui/api";

const COUNTED = ["tools", "panels", "layerTypes", "commands", "exporters"] as const;

/**
 * A plugin without a name appears under its id. Without an error, the mark is `false`, which adds
 * no text.
 */
const entry = ({ id, name, description, _error }: PluginDef): HTMLElement =>
  util.h(
    "div",
    { class: "help-plugin" },
    util.h("b", null, name || id),
    !!_error && util.h("span", { class: "help-failed" }, "  (LỖI)"),
    util.h("div", { class: "hint" }, description),
  );

export function pluginsDialog(): void {
  const all = plugins.registered();
  const counts = COUNTED.map((key) => `${key}: ${App.reg[key].size}`).join("  |  ");
  UI.dialog({
    title: "Plugin đã nạp",
    content: [
      all.length ? all.map(entry) : util.h("p", null, "Chưa có plugin nào."),
      util.h("p", { class: "hint help-counts" }, `Đã đăng ký — ${counts}`),
    ],
    buttons: [{ label: "Đóng", primary: true }],
  });
}
