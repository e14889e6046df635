import { App } from "../../core/app";
import { type OpenOptions, Project, type ProjectApi } from "./api";

/** The compositions from the root down to one that is opened from where the user is. */
export function pathTo(id: string): string[] {
  const { nav, rootId } = App.project;
  if (id === rootId) return [rootId];
  const index = nav.indexOf(id);
  return index >= 0 ? nav.slice(0, index + 1) : [...nav, id];
}

/** The playhead in the composition that is about to be opened. */
function entryTime(id: string, { time, fromLayer }: OpenOptions): number {
  if (time !== undefined && time !== null) return time;
  if (fromLayer) return Math.max(0, App.state.time - fromLayer.start + fromLayer.srcOffset);
  return App.project._timeStack[id] ?? 0;
}

/** Which composition is open. */
export const navigate = {
  newProject(): void {
    App.Engine.pause();
    App.emit("drag:interrupt");
    App.Media.reset();
    Project._releaseAll();
    const { project, state } = App;
    project.replace([{ comp: { ...Project.defaultComp(), id: "C1" }, layers: [] }], "C1");
    project.rootId = "C1";
    project.nav = ["C1"];
    project.nextLayerId = 1;
    project.nextCompId = 2;
    project.mark = Symbol("document");
    state.selection = [];
    state.selectedKeys = [];
    state.time = 0;
    App.History.clear();
    App.markDirty(false);
    Project.sections.each((section) => section.load(undefined));
    App.emit("comp:changed");
    App.emit("selection:changed", { ids: [] });
    App.emit("project:changed", { reset: true });
  },

  _activate(id: string): void {
    if (App.project.comps.has(id)) App.project.openId = id;
  },

  withComp<T>(id: string, work: () => T): T {
    if (!App.project.comps.has(id)) throw new Error(`Không có bố cục: ${id}`);
    const before = App.project.openId;
    Project._activate(id);
    try {
      return work();
    } finally {
      Project._activate(before);
    }
  },

  openComp(id: string, options: OpenOptions = {}): boolean {
    if (!Project.getCompData(id)) return false;
    App.Engine.pause();
    App.emit("drag:interrupt");
    const { project, state } = App;
    project._timeStack[project.openId] = state.time;
    const nav = options.path ? [...options.path] : pathTo(id);
    const time = entryTime(id, options);
    Project._activate(id);
    project.nav = nav;
    state.selection = options.selectLayerId ? [options.selectLayerId] : [];
    state.selectedKeys = [];
    const { duration, fps } = project.comp;
    state.time = App.util.snapTime(App.util.clamp(time, 0, Math.max(0, duration - 1 / fps)), fps);
    App.emit("comp:changed");
    App.emit("selection:changed", { ids: [...state.selection] });
    App.emit("project:changed", { structure: true, nav: true });
    App.emit("nav:changed");
    App.emit("time:changed", { t: state.time, playing: false });
    App.Renderer.request();
    return true;
  },

  closeComp(): boolean {
    const { nav, openId } = App.project;
    const parent = nav.at(-2);
    if (!parent) return false;
    const layers = Project.getCompData(parent)?.layers ?? [];
    const host = layers.find((layer) => layer.type === "comp" && layer.data.compId === openId);
    return Project.openComp(parent, { path: nav.slice(0, -1), selectLayerId: host?.id ?? null });
  },
} satisfies Partial<ProjectApi>;
