/*
 * Adds the docking operations to the shared `UI` object as soon as the module loads. An operation
 * finds or creates a record in `openPanels`, changes `layout.tree`, and has the dock area redrawn.
 * Whether a panel is docked is read from the tree, so a record can exist without being on the
 * screen. Some operations call others through `UI`, which works only after the assignment below.
 */
import { App } from "../../core/app";
import { panels } from "../../core/registry";
import { UI } from "../../ui/api";
import type { DocksApi, PanelRecord } from "./api";
import { firstGroup, saveLayout, setActive, slotGroup } from "./layout";
import { createPanel, destroyPanel, instanceId, instancesOf, openPanels } from "./panels";
import { refreshTitles, render } from "./render";
import { layout } from "./state";

/**
 * Docks a panel and brings it to the front. The panel goes next to instances of the same panel if there are any,
 * otherwise to its default place, otherwise anywhere.
 */
function dockInFront(record: PanelRecord): void {
  const { tree } = layout;
  // The record itself is not in the tree yet, so this finds another instance or nothing.
  const sibling = instancesOf(record.def.id).find((other) => tree.groupOf(other.id));
  const place = (sibling && tree.groupOf(sibling.id)) ?? slotGroup(record.def) ?? firstGroup();
  tree.append(record.id, place, true);
  render();
}

/**
 * Rendering comes first because it replaces an active tab that is no longer in its group, and the
 * saved snapshot contains that choice.
 */
function changed(): void {
  render();
  saveLayout();
  App.emit("layout:changed");
}

const members: DocksApi = {
  openPanel(defId, key, options = {}) {
    const def = panels.get(defId);
    if (!def) return null;
    const inst = def.multi ? { key: key ?? def.defaultKey?.() ?? "" } : null;
    const id = inst ? instanceId(defId, inst.key) : defId;
    const record = openPanels.get(id) ?? createPanel(def, inst, id);
    // Opening one instance clears the mark for the whole definition, so `syncMultiPanels` may open
    // further instances again.
    layout.closedByUser.delete(defId);
    if (!layout.tree.groupOf(id)) dockInFront(record);
    else if (options.activate !== false) setActive(id);
    saveLayout();
    return record;
  },

  closePanel(id, byUser = false) {
    const record = openPanels.get(id);
    if (!record) return;
    layout.tree.detach(id);
    // Only instances are destroyed. A single panel keeps its record and body, so reopening it
    // shows the same content.
    if (record.inst) {
      destroyPanel(record);
      // Must follow `destroyPanel`, since the closed instance would still be counted. With two
      // timelines, closing the first sets no mark, closing the second does.
      if (byUser && instancesOf(record.def.id).length === 0) layout.closedByUser.add(record.def.id);
    }
    // `render` updates this flag from existing records only, so it wouldn't clear it after the
    // last instance is destroyed.
    record.def.visible = false;
    changed();
  },

  activatePanel(id) {
    // Given a definition's id instead of an instance's, takes the instance created first.
    const record = openPanels.get(id) ?? instancesOf(id)[0];
    if (!record) return;
    if (layout.tree.groupOf(record.id)) setActive(record.id);
    else dockInFront(record);
    App.emit("panel:shown", { id: record.id });
  },

  revealPanel(id) {
    if (App.Touch?.on) App.Touch.openDrawer(id);
    else UI.openPanel(id);
  },

  togglePanel(id) {
    const def = panels.get(id);
    if (def?.multi) {
      const open = instancesOf(id);
      for (const { id: instance } of open) UI.closePanel(instance, true);
      if (open.length === 0) UI.openPanel(id, def.defaultKey?.());
      return;
    }
    const record = openPanels.get(id);
    if (!record) return;
    if (layout.tree.groupOf(id)) UI.closePanel(id, true);
    else {
      dockInFront(record);
      saveLayout();
    }
  },

  movePanel(id, target, side) {
    const group = layout.tree.groupOf(target);
    if (!group || !openPanels.has(id)) return false;
    if (side === "center") layout.tree.dockTab(id, group);
    else layout.tree.dockSide(id, group, side);
    changed();
    return true;
  },

  panelVisible(id) {
    const records = panels.get(id)?.multi ? instancesOf(id) : [openPanels.get(id)];
    return records.some((record) => record && layout.tree.groupOf(record.id));
  },

  panelClosedByUser: (defId) => layout.closedByUser.has(defId),

  refreshTabs: refreshTitles,

  dockInfo: () =>
    layout.tree.groups().map(({ id, slot, tabs, active }) => ({ id, slot, tabs: [...tabs], active })),
};

Object.assign(UI, members);

/**
 * Updates panels that exist once for each composition, such as the timeline: shows the instance for the open
 * composition, and closes the instances for deleted ones.
 */
export function syncMultiPanels(): void {
  if (!layout.area || !App.project?.comp) return;
  for (const def of panels.registered().filter((one) => one.multi)) {
    for (const { id, inst } of instancesOf(def.id)) {
      // Definitions without `alive` keep their instances. Passing `false` avoids marking the panel
      // as closed by the user, which would stop the opening below.
      if (inst && def.alive?.(inst.key) === false) UI.closePanel(id, false);
    }
    const key = def.defaultKey?.();
    const id = instanceId(def.id, key ?? "");
    const isInFront = layout.tree.groupOf(id)?.active === id;
    if (!isInFront && !UI.panelClosedByUser(def.id)) UI.openPanel(def.id, key, { activate: true });
  }
  UI.refreshTabs();
}
