import { App } from "../../core/app";
import { faultOf } from "../../core/reasons";
import type { CompData } from "../../core/records";
import { Media } from "../../engine/media/api";
import type { ZipReader } from "../../engine/zip/api";
import { asideIn } from "../../model/comp";
import type { CompItem } from "../../model/media-item";
import { Project, type ProjectJSON, type SavedComp } from "../../model/project/api";
import { asideOf } from "../../model/project/format/aside";
import { isProject } from "../../model/project/format/load";
import { startLayers } from "../../model/project/format/snapshot";
import { relateCopies } from "../../model/refs";
import { type MergeResult, ProjectFile } from "./api";
import { type MergedMedia, mergeMedia } from "./merge-media";
import { bindDrawings, isPackage, openZip, readDocument } from "./read";

type Ids = Map<string, string>;

/** One composition of the file on its way into the project. */
interface Incoming extends CompData {
  /** From the ids of its layers in the file to the new ones. */
  ids: Ids;
}

/** The file's compositions under their old ids, the main one first. */
function sources(json: ProjectJSON): SavedComp[] {
  const main = { ...json.comp, id: json.comp?.id || json.rootId || "C1" };
  return App.util.clone([{ comp: main, layers: json.layers }, ...(json.comps ?? [])]);
}

function remember(ids: Ids, from: string, to: string): void {
  if (!ids.has(from)) ids.set(from, to);
}

/** Layers of unknown types take a number too, and are set aside. */
function adopt({ comp, layers = [] }: SavedComp, id: string): Incoming {
  const ids: Ids = new Map();
  for (const layer of layers) {
    const fresh = Project.allocLayerId();
    remember(ids, layer.id, fresh);
    layer.id = fresh;
  }
  const settings = { ...Project.defaultComp(), ...comp, id, aside: asideOf(layers) };
  return { comp: settings, layers: Project.adoptLayers(layers), ids };
}

/** Builds what the layers need to run, and puts their rows in order without moving them. */
function start({ comp, layers }: CompData): void {
  Project.withComp(comp.id, () => {
    startLayers(layers);
    App.Tracks.normalize(layers, comp, { soft: true });
  });
}

function report(file: File, { comp, count }: MergeResult, { added, reused }: MergedMedia): void {
  const others = count > 1 ? ` (+${count - 1} bố cục lồng)` : "";
  const again = reused ? `, ${reused} dùng lại` : "";
  const media = added.length || reused ? ` • media: ${added.length} mới${again}` : "";
  App.UI.toast(`Đã nhập "${file.name}" thành bố cục "${comp.name}"${others}${media}`, "ok");
}

async function readPackage(file: File): Promise<{ zip: ZipReader; json: ProjectJSON }> {
  try {
    const zip = await openZip(file);
    return { zip, json: await readDocument(zip) };
  } catch (error) {
    throw new Error(faultOf(error), { cause: error });
  }
}

export const merging = {
  async handleSvl(file, options = {}) {
    const asProject = options.choice ? options.choice === "open" : options.openAsProject === true;
    return asProject ? ProjectFile.openFile(file) : ProjectFile.importAsComp(file, options);
  },

  async importAsComp(file) {
    if (!(await isPackage(file))) throw new Error("Tệp không phải gói .kivrel / .svl");
    const { zip, json } = await readPackage(file);
    if (!isProject(json)) throw new Error("Tệp không phải dự án Selvaro");
    const name = (file.name || "Dự án").replace(/\.(svl|kivrel)$/i, "");
    const group = `${name}.${App.Formats.projectExt}`;
    const media = await mergeMedia(json.media ?? [], zip, group);
    await bindDrawings(json, zip);
    const merged = ProjectFile.mergeComps(json, media.ids, { name });
    for (const item of media.added) if (item.group === group) item.svlComp = merged.compId;
    App.emit("media:changed");
    Project.sections.each((section) => section.merge?.(json[section.id]));
    report(file, merged, media);
    return Media.dragItem(`comp:${merged.compId}`) as CompItem;
  },

  mergeComps(json, media, { name } = {}) {
    const merged = App.edit(`Nhập bố cục "${name || "tệp"}"`, (): MergeResult => {
      const saved = sources(json);
      const cidMap: Ids = new Map();
      const fresh = saved.map(({ comp }) => {
        const id = Project.allocCompId();
        remember(cidMap, comp.id, id);
        return id;
      });
      const all = saved.map((data, i) => adopt(data, fresh[i]));
      const created = all.map(({ comp, layers }): CompData => ({ comp, layers }));
      Project.upgrade(created);
      // A reference whose target did not come along goes: it would name a stranger.
      relateCopies(
        all.map(({ comp, layers, ids }) => ({ comp, ids, layers: [...layers, ...asideIn(comp)] })),
        {
          layer: () => null,
          media: (id) => media.get(id) ?? null,
          comp: (id) => cidMap.get(id) ?? null,
        },
      );
      const { comp } = created[0];
      if (name) comp.name = name;
      for (const data of created) App.project.comps.set(data.comp.id, data);
      created.forEach(start);
      const idMap: Ids = new Map();
      for (const { ids } of all) for (const [from, to] of ids) remember(idMap, from, to);
      return { compId: comp.id, name: comp.name, comp, count: created.length, cidMap, idMap };
    });
    App.emit("comps:changed");
    App.emit("project:changed", { structure: true });
    App.Renderer.request();
    return merged;
  },
} satisfies Partial<typeof ProjectFile>;
