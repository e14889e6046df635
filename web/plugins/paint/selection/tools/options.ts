import { App } from "../../../../core/app";
import type { MenuPlace, SchemaItem, ToolDef, ToolEvent } from "../../../../core/defs";
import { tools } from "../../../../core/registry";
import { UI } from "../../../../ui/api";
import type { SelectionOp } from "../../selection-api";

/** Options and functions that all selection tools share. */

const range = (key: string, label: string, min: number, max: number, value: number): SchemaItem => ({
  type: "range",
  key,
  label,
  min,
  max,
  step: 1,
  default: value,
});

/** Returns the description of an option button that runs a command. */
export const button = (label: string, command: string): SchemaItem => ({
  type: "button",
  label,
  run: () => void App.runCommand(command),
});

export const rows = {
  tolerance: range("selTol", "Độ nhạy màu (tolerance)", 0, 255, 32),
  contiguous: { type: "checkbox", key: "selContig", label: "Chỉ vùng liền kề", default: true },
  brush: range("selQuick", "Cỡ cọ (px màn hình)", 4, 300, 30),
  refine: [
    {
      ...range("selMinSize", "Lấp lỗ nhỏ (px)", 0, 50, 0),
      description:
        "Lấp các lỗ / chấm nhỏ hơn N px bên trong vùng chọn và bỏ các đốm chọn lẻ nhỏ hơn N px (nhân vật vân chấm, lốm đốm). 0 = tắt",
    },
    {
      ...range("selSmooth", "Làm mượt viền", 0, 20, 0),
      description: "Làm mượt đường biên vùng chọn (đóng khe nhỏ + làm mờ + lấy ngưỡng). 0 = tắt",
    },
  ],
  common: [
    range("selFeather", "Làm mềm mép (px)", 0, 100, 0),
    button("Sao chép vùng chọn sang lớp mới (Ctrl+J)", "sel.copyToLayer"),
    button("Đảo vùng chọn (Ctrl+Shift+I)", "sel.invert"),
    button("Bỏ chọn (Ctrl+D)", "sel.deselect"),
  ],
} satisfies Record<string, SchemaItem | SchemaItem[]>;

const SUFFIX =
  " • Shift: cộng thêm • Alt: trừ bớt • Ctrl+J: tách ra lớp mới • Ctrl+Shift+I: đảo • Ctrl+D: bỏ chọn";

export const SELECTION_TOOLS = ["selwand", "selquick", "sellasso", "selrect", "selellipse", "selpen"];

type SelectionTool = Pick<ToolDef, "id" | "label" | "shortcut" | "order" | "options" | "hint"> &
  Partial<ToolDef>;

export function registerSelectionTool(def: SelectionTool): void {
  const place = SELECTION_TOOLS.indexOf(def.id);
  const menu: MenuPlace = place ? ["select", 10 + place] : ["select", 10, "line"];
  tools.add({ group: "select", cursor: "crosshair", usesAlt: true, icon: def.id, menu, ...def });
}

export const hinted = (hint: string): string => hint + SUFFIX;

/** Returns how a new selection is combined with the old one. Alt subtracts, Shift adds. Alt takes precedence. */
export function opFrom({ alt, shift }: ToolEvent): SelectionOp {
  if (alt) return "sub";
  return shift ? "add" : "replace";
}

App.on("tool:changed", ({ id }) => {
  if (SELECTION_TOOLS.includes(id)) UI.activatePanel("tools");
});
