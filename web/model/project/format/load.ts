import { App } from "../../../core/app";
import type { CompData, Layer, MediaItem } from "../../../core/records";
import { UI } from "../../../ui/api";
import { layersAside } from "../../comp";
import { History } from "../../history/api";
import { Inplace } from "../../inplace/api";
import { adoptLayer } from "../../layer";
import { namedByAny } from "../../ref-users";
import { separateKeyIds } from "../../refs";
import { Tracks } from "../../tracks/api";
import {
  documentSections,
  documentUpgrades,
  type LoadOptions,
  Project,
  type ProjectApi,
  type ProjectJSON,
  type SavedComp,
  type SavedLayer,
} from "../api";
import { asideOf, isKnown, keepUnknownSections } from "./aside";
import { startLayers } from "./snapshot";

const FORMATS: unknown[] = ["Selvaro", "Kivrel"];
const FOREIGN = "Tệp không phải dự án Kivrel (.kivrel / .svl)";

/** Whether the parsed file is a project of this program. */
export const isProject = (json: Partial<ProjectJSON> | null | undefined): json is ProjectJSON =>
  FORMATS.includes(json?.format);

/**
 * Returns the compositions of a saved document, the root first. Layers whose types this program doesn't know are kept
 * separately, in `aside`, so that saving doesn't lose them.
 */
function readComps(json: ProjectJSON): CompData[] {
  const all = [json, ...(json.comps ?? [])].map(({ comp, layers }: SavedComp) => ({
    comp: { ...Project.adoptComp(comp), aside: asideOf(layers) },
    layers: Project.adoptLayers(layers),
  }));
  const root = all[0] as CompData;
  for (const { comp } of all) if (typeof comp.id !== "string") comp.id = "";
  root.comp.id ||= String(json.rootId || "C1");
  separateCompIds(all);
  return all;
}

/** Gives new ids to compositions whose id is missing or exists twice. */
function separateCompIds(all: readonly CompData[]): void {
  const comps = all.map(({ comp }) => comp);
  const layers = all.flatMap(({ layers }) => layers);
  const taken = new Set([...comps.map(({ id }) => id).filter(Boolean), ...namedByAny(layers, "comp")]);
  const usedIds = new Set<string>([""]);
  for (const comp of comps) {
    for (let n = 1; usedIds.has(comp.id); n++) if (!taken.has(`C${n}`)) comp.id = `C${n}`;
    usedIds.add(comp.id);
    taken.add(comp.id);
  }
}

/**
 * Makes sure that every layer has an id, and that no two layers have the same id. If two layers have the same id, the
 * second one gets a new id, and references to the old id lead to the first one.
 */
function separateLayerIds(layers: readonly Layer[]): void {
  const usedIds = new Set<string>();
  for (const layer of layers) {
    if (!layer.id || typeof layer.id !== "string" || usedIds.has(layer.id)) layer.id = Project.allocLayerId();
    usedIds.add(layer.id);
  }
}

/**
 * Raises the id counters above all ids that layers refer to. Otherwise a reference to a deleted medium or composition
 * would later show a new one with the same id.
 */
function raiseIdCounters(): void {
  const { Media, project } = App;
  const layers = [...Project.storedLayers(), ...layersAside()];
  const made = Media.list().flatMap(({ svlComp }) => svlComp ?? []);
  const highest = (ids: Iterable<string>) => Math.max(0, ...[...ids].map(Project.idNum));
  Media._n = Math.max(Media._n, highest(namedByAny(layers, "media")));
  project.nextCompId = Math.max(project.nextCompId, highest([...namedByAny(layers, "comp"), ...made]) + 1);
}

/**
 * Remembers the open project, including the last media number (`_n`) and the nested composition that is being edited
 * (`st`). The returned function restores everything if loading another project fails.
 */
function rememberProject(items: Map<string, MediaItem>): () => void {
  const { _n } = App.Media;
  const { comps, openId, rootId, nav, nextLayerId, nextCompId, mark } = App.project;
  const before = [...comps.values()];
  const { st } = Inplace;
  return () => {
    Object.assign(App.Media, { items, _n });
    App.project.replace(before, openId);
    Object.assign(App.project, { rootId, nav, nextLayerId, nextCompId, mark });
    Inplace.st = st;
    // The failed load may have revoked the object URLs of media files, so create these URLs again.
    for (const { id, file } of items.values()) if (file) App.Media.rebind(id, file, file.type);
    Project.reinitAllMedia();
  };
}

function replaceDocument(json: ProjectJSON, comps: CompData[], restoreMedia: () => void): void {
  const { project } = App;
  Project._releaseAll();
  restoreMedia();
  const rootId = (comps[0] as CompData).comp.id;
  project.replace(comps, rootId);
  project.rootId = rootId;
  project.nav = [rootId];
  project.nextLayerId = json.nextLayerId ?? 1;
  project.nextCompId = json.nextCompId ?? 2;
  project.mark = Symbol("document");
  Project.syncIdCounters();
  raiseIdCounters();
  for (const { layers } of comps) separateLayerIds(layers);
  for (const { comp, layers } of Project.storedComps()) startLayers(layers, comp);
  Tracks.normalizeAll({ soft: true });
  Project.snapAllTiming();
  Project.upgrade(comps);
}

function loadSections(json: ProjectJSON, late: boolean): void {
  documentSections.each((section) => {
    if (Boolean(section.late) === late) section.load(json[section.id]);
  });
}

function announce(): void {
  App.emit("comp:changed");
  App.emit("media:changed");
  App.emit("nav:changed");
  App.emit("comps:changed");
  App.emit("selection:changed", { ids: [] });
  App.emit("project:changed", { reset: true, structure: true });
  App.Renderer.request();
}

function warn(aside: number, missing: number): void {
  if (aside) {
    const text = `${aside} lớp thuộc loại mà bản này không có: không hiện ở đây, nhưng vẫn được giữ lại khi lưu.`;
    UI.toast(text, "warn");
  }
  if (missing) {
    const how = "(cùng tên) để hiện hình. Dùng Tệp > Liên kết lại media...";
    UI.toast(`Dự án cần nhập lại ${missing} tệp media ${how}`, "warn");
  }
}

export const loading = {
  upgrade(comps: readonly CompData[]): void {
    documentUpgrades.each((upgrade) => upgrade.run(comps));
  },

  adoptLayers(saved: readonly SavedLayer[] = []): Layer[] {
    for (const layer of saved) if (!isKnown(layer)) console.warn("Bỏ qua lớp loại lạ:", layer.type);
    const layers = saved.filter(isKnown).map((layer) => adoptLayer(layer as Layer));
    separateKeyIds(layers);
    return layers;
  },

  loadJSON(json: ProjectJSON | null | undefined, options: LoadOptions = {}): void {
    if (!isProject(json)) throw new Error(FOREIGN);
    const comps = readComps(json);
    App.Engine.pause();
    App.emit("drag:interrupt");
    const items = new Map(App.Media.items);
    const putBack = rememberProject(items);
    const media = json.media ?? [];
    try {
      replaceDocument(json, comps, () =>
        options.restoreMedia ? options.restoreMedia(media) : App.Media.fromJSON(media, items),
      );
    } catch (error) {
      putBack();
      throw error;
    }
    Object.assign(App.state, { selection: [], time: 0 });
    keepUnknownSections(json);
    History.clear();
    App.markDirty(false);
    loadSections(json, false);
    announce();
    const missing = App.Media.list().filter((item) => item.missing).length;
    warn(layersAside().length, options.quiet ? 0 : missing);
    loadSections(json, true);
    App.emit("project:loaded", { missing });
  },
} satisfies Partial<ProjectApi>;
