import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { History } from "../history/api";
import { Inplace } from "../inplace/api";
import { documentSections, type OpenOptions, Project, type ProjectApi } from "./api";
import { openableComp } from "./nesting";
import { timeInside } from "./within";

/** Returns the path of compositions from the root to the one that is being opened. */
export function pathTo(id: string): string[] {
  const { nav, rootId } = App.project;
  if (id === rootId) return [rootId];
  const index = nav.indexOf(id);
  return index >= 0 ? nav.slice(0, index + 1) : [...nav, id];
}

/** Returns the playhead position for the composition that is being opened. */
function entryTime(id: string, { time, fromLayer }: OpenOptions): number {
  if (time !== undefined && time !== null) return time;
  if (fromLayer) return Math.max(0, timeInside([fromLayer], App.state.time));
  return App.project._timeStack[id] ?? 0;
}

/**
 * Ends the editing of a nested composition, because another composition is being opened. If the user opens a layer of
 * the nested composition (`fromLayer`), the nested composition is added to the navigation path (`nav`), so that the
 * user can go back to it.
 */
function endInplace(fromLayer: Layer | undefined): void {
  const { st } = Inplace;
  const nested = fromLayer && st && Inplace.resolve(st.hostId, st.chain);
  if (!nested) {
    Inplace.exit(true);
    return;
  }
  const { project } = App;
  project._timeStack[st.hostId] = Inplace.hostTime();
  project.nav = [...project.nav, ...nested.links.slice(1).map(({ compId }) => compId), nested.childId];
  Inplace.st = null;
  Inplace.bump();
}

/** Opens and closes compositions. */
export const navigate = {
  newProject(): void {
    App.Engine.pause();
    App.emit("drag:interrupt");
    Project._releaseAll();
    App.Media.reset();
    const { project, state } = App;
    project.replace([{ comp: { ...Project.defaultComp(), id: "C1" }, layers: [] }], "C1");
    project.rootId = "C1";
    project.nav = ["C1"];
    project.nextLayerId = 1;
    project.nextCompId = 2;
    project.mark = Symbol("document");
    state.selection = [];
    state.time = 0;
    History.clear();
    App.markDirty(false);
    documentSections.each((section) => section.load(undefined));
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
    endInplace(options.fromLayer);
    const { project, state } = App;
    project._timeStack[project.openId] = state.time;
    const nav = options.path ? [...options.path] : pathTo(id);
    const time = entryTime(id, options);
    Project._activate(id);
    project.nav = nav;
    state.selection = options.selectLayerId ? [options.selectLayerId] : [];
    const { duration, fps } = project.comp;
    state.time = util.snapTime(util.clamp(time, 0, Math.max(0, duration - 1 / fps)), fps);
    App.emit("comp:changed");
    App.emit("selection:changed", { ids: [...state.selection] });
    App.emit("project:changed", { structure: true, nav: true });
    App.emit("nav:changed");
    App.emit("time:changed", { t: state.time, playing: false });
    App.Renderer.request();
    return true;
  },

  closeComp(): boolean {
    const { comps, nav } = App.project;
    // `nav` contains the compositions that the user has opened one inside the other. Some of them may have been
    // deleted.
    const path = nav.slice(0, -1).filter((id) => comps.has(id));
    const parent = path.at(-1);
    if (!parent) return false;
    const { id } = Inplace.dispComp();
    const layers = Project.getCompData(parent)?.layers ?? [];
    const host = layers.find((layer) => openableComp(layer) === id);
    return Project.openComp(parent, { path, selectLayerId: host?.id ?? null });
  },
} satisfies Partial<ProjectApi>;
