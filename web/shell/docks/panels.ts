import { App } from "../../core/app";
import type { PanelDef, PanelInstance } from "../../core/defs";
import { reasonOf } from "../../core/reasons";
import { util } from "../../core/util";
import type { PanelRecord } from "./api";

/** Every panel that was created, in that order. Single ones stay for as long as the page is open. */
export const openPanels = new Map<string, PanelRecord>();

export const instanceId = (defId: string, key: string) => `${defId}:${key}`;

export function instancesOf(defId: string): PanelRecord[] {
  return [...openPanels.values()].filter((record) => record.inst && record.def.id === defId);
}

/** The id of the instance of a multi panel that belongs to what is open now. */
export const currentInstance = (def: PanelDef) => instanceId(def.id, def.defaultKey?.() ?? "");

/** Makes the panel's body and lets the definition fill it; a failing one says so in its own place. */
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

/** Ends an instance of a multi panel; its body leaves the page. */
export function destroyPanel(record: PanelRecord): void {
  tell(record, "onClose");
  record.wrap.remove();
  openPanels.delete(record.id);
}

/** Tells the panel what happened to it. One that fails does not disturb the layout. */
export function tell(record: PanelRecord | undefined, what: "onShow" | "onActivated" | "onClose"): void {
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
