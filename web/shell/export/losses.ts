import type { ExportResult } from "../../core/defs";
import { util } from "../../core/util";
import { UI } from "../../ui/api";

/** Returns a list item for each thing that the exported file lacks. */
export const lossItems = ({ losses = [] }: ExportResult): HTMLElement[] =>
  losses.map((text) => util.h("li", { text }));

/** Tells what the exported file lacks, in a dialog that stays until the user closes it. */
export function tellLosses(result: ExportResult): void {
  const items = lossItems(result);
  if (!items.length || result.cancelled) return;
  UI.dialog({
    title: "Tệp xuất ra còn thiếu",
    content: util.h("ul", { class: "export-notes" }, items),
    buttons: [{ label: "Đóng", primary: true }],
  });
}
