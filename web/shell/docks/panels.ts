import { App } from "../../core/app";
import type { PanelDef, PanelInstance } from "../../core/defs";
import { reasonOf } from "../../core/reasons";
import { util } from "../../core/util";
import type { PanelRecord } from "./api";

/**
 * All created panels in the order of their creation. A panel that can be open only once stays in this list when the
 * user closes it.
 */
export const openPanels = new Map<string, PanelRecord>();

export const instanceId = (defId: string, key: string) => `${defId}:${key}`;

export function instancesOf(defId: string): PanelRecord[] {
  return [...openPanels.values()].filter((record) => record.inst && record.def.id === defId);
}

/**
 * Returns the id of the panel that belongs to the open composition. Only for panels that can be open several times,
 * such as the timeline, which exists once for each composition.
 */
export const currentInstance = (def: PanelDef) => instanceId(def.id, def.defaultKey?.() ?? "");

/** Creates a panel's body and lets its definition fill it. If that fails, the panel shows the error. */
export function createPanel(def: PanelDef, inst: PanelInstance | null, id: string): PanelRecord {
  const wrap = util.h("div", { class: "panel-body", dataset: { panel: id } });
  const record: PanelRecord = { def, wrap, api: null, inst, id, tab: null };
  openPanels.set(id, record);
  try {
    record.api = def.create?.(wrap, App, inst) || null;
  } catch (error) {
    console.error(`[Panel ${id}] lỗi khi tạo:`, error);
    wrap.replaceChildren(util.h("div", { class: "panel-error" }, `Lỗi panel: ${reasonOf(error)}`));
  }
  return record;
}

/** Closes one instance of a panel that can be open several times, and removes its body. */
export function destroyPanel(record: PanelRecord): void {
  notifyPanel(record, "onClose");
  record.wrap.remove();
  openPanels.delete(record.id);
}

/** Notifies a panel. An error in the panel is logged and doesn't disturb the layout. */
export function notifyPanel(
  record: PanelRecord | undefined,
  what: "onShow" | "onActivated" | "onClose",
): void {
  try {
    record?.api?.[what]?.();
  } catch (error) {
    console.error(`[Panel ${record?.id}] ${what}:`, error);
  }
}

export function panelTitle({ def, inst }: PanelRecord): string {
  if (inst && def.instanceTitle) return def.instanceTitle(inst.key);
  return typeof def.title === "function" ? def.title() : def.title;
}
