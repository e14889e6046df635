import { App } from "../../core/app";
import { stored } from "../../core/stored";
import { UI } from "../../ui/api";
import type { LayoutSnapshot, WorkspaceApi } from "./api";
import { restore, saveLayout, snapshot } from "./layout";
import { syncMultiPanels } from "./members";
import { layout } from "./state";

const LS_WS = "svl.workspaces.v1";
const DEFAULT = "Mặc định";

interface WorkspaceStore {
  current: string;
  names: Record<string, LayoutSnapshot>;
}

/** Reads the saved workspaces. The map has no prototype, because users may choose any name, such as "constructor". */
function read(): WorkspaceStore {
  const names: WorkspaceStore["names"] = Object.create(null);
  const saved = stored.read(LS_WS) as Partial<WorkspaceStore> | null | undefined;
  if (!saved?.names || typeof saved.names !== "object") return { current: DEFAULT, names };
  return { current: String(saved.current || DEFAULT), names: Object.assign(names, saved.names) };
}

/**
 * Applies a saved layout. Null gives the default layout, with the timeline in its default place. The timeline of the
 * open composition is in front, since layouts don't tell which composition was open.
 */
function applyLayout(saved: LayoutSnapshot | null): true {
  restore(saved);
  syncMultiPanels();
  saveLayout();
  App.emit("layout:changed");
  return true;
}

function useDefault(store: WorkspaceStore): true {
  stored.keep(LS_WS, { ...store, current: DEFAULT });
  layout.closedByUser.clear();
  return applyLayout(null);
}

const Workspace: WorkspaceApi = {
  DEFAULT,

  list: () => [DEFAULT, ...Object.keys(read().names)],

  current: () => read().current,

  save(name) {
    const current = name.trim();
    if (!current || current === DEFAULT || !layout.tree.hasPanels) return false;
    const { names } = read();
    names[current] = snapshot();
    if (!stored.keep(LS_WS, { current, names })) return false;
    App.emit("layout:changed");
    return true;
  },

  switchTo(name) {
    const store = read();
    if (name === DEFAULT) return useDefault(store);
    const saved = store.names[name];
    if (!saved) return false;
    stored.keep(LS_WS, { ...store, current: name });
    return applyLayout(saved);
  },

  reset() {
    const store = read();
    const saved = store.names[store.current];
    if (!saved) return useDefault(store);
    layout.closedByUser.clear();
    return applyLayout(saved);
  },

  remove(name) {
    const { current, names } = read();
    if (!names[name]) return false;
    delete names[name];
    if (!stored.keep(LS_WS, { current: current === name ? DEFAULT : current, names })) return false;
    App.emit("layout:changed");
    return true;
  },
};

UI.Workspace = Workspace;
