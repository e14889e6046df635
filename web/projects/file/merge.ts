import { App } from "../../core/app";
import { faultOf } from "../../core/reasons";
import { type IncomingMedium, Media, type MediaArrivals } from "../../engine/media/api";
import { Renderer } from "../../engine/renderer/api";
import type { ZipReader } from "../../engine/zip/api";
import type { CompItem, MediaMeta } from "../../model/media-item";
import { documentSections, Project, type ProjectJSON, type SavedComp } from "../../model/project/api";
import { isProject } from "../../model/project/format/load";
import { refs } from "../../model/refs";
import { UI } from "../../ui/api";
import { type MergeResult, ProjectFile } from "./api";
import { checkImported } from "./damage";
import { noteSource } from "./own-files";
import { bindDrawings } from "./pictures";
import { inMemory, isPackage, openZip, readDocument } from "./read";
import { noteParts } from "./sources";

/** Imports the package's media into the open project. Media that the project already contains are reused. */
function mergeMedia(list: readonly MediaMeta[], zip: ZipReader, group: string): Promise<MediaArrivals> {
  const media = list.map((meta): IncomingMedium => {
    const { asset } = meta;
    if (!asset || !zip.has(asset)) return { meta };
    const mime = meta.mime || Media.mimeOf(meta.fileName || asset || meta.name, meta.kind);
    return { meta: { ...meta, mime }, file: zip.blob(asset, mime), copy: () => inMemory(zip, meta) };
  });
  return Media.bringIn(media, { group, named: true });
}

/**
 * Returns the compositions of a project file, the main one first, with the ids that they have in this file. `autoFit`
 * (the duration follows the content) is turned on unless the file says otherwise.
 */
function sources(json: ProjectJSON): SavedComp[] {
  const main = { ...json.comp, id: json.comp?.id || json.rootId || "C1" };
  const all: SavedComp[] = [{ comp: main, layers: json.layers }, ...(json.comps ?? [])];
  return all.map((one) => ({ ...one, comp: { ...one.comp, autoFit: one.comp.autoFit ?? true } }));
}

function report(file: File, { comp, count }: MergeResult, { added, reused }: MediaArrivals): void {
  const others = count > 1 ? ` (+${count - 1} bố cục lồng)` : "";
  const again = reused ? `, ${reused} dùng lại` : "";
  const media = added.length || reused ? ` • media: ${added.length} mới${again}` : "";
  UI.toast(`Đã nhập "${file.name}" thành bố cục "${comp.name}"${others}${media}`, "ok");
}

async function readPackage(file: File): Promise<{ zip: ZipReader; json: ProjectJSON }> {
  try {
    const zip = await openZip(file);
    return { zip, json: (await readDocument(file, zip)).json };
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
    checkImported(file, zip, json);
    const group = `${name}.${App.Formats.projectExt}`;
    const media = await mergeMedia(json.media ?? [], zip, group);
    noteSource(file.name);
    noteParts(media.added, file.name);
    await bindDrawings(json, zip);
    const merged = ProjectFile.mergeComps(json, media.ids, { name });
    // If the same file was imported before, its media are still linked to the composition that was created then. Link
    // them to the new one.
    for (const item of Media.list()) if (item.group === group) item.svlComp = merged.compId;
    App.emit("media:changed");
    documentSections.each((section) => section.merge?.(json[section.id]));
    report(file, merged, media);
    return Media.dragItem(`comp:${merged.compId}`) as CompItem;
  },

  mergeComps(json, media, { name } = {}) {
    const merged = App.edit(`Nhập bố cục "${name || "tệp"}"`, (): MergeResult => {
      const { comps, compIds, layerIds } = Project.bringIn({ comps: sources(json), media });
      const { comp } = comps[0]!;
      if (name) comp.name = name;
      return {
        compId: comp.id,
        name: comp.name,
        comp,
        count: comps.filter(({ comp }) => !comp.hidden).length,
        cidMap: compIds,
        idMap: layerIds,
      };
    });
    Renderer.request();
    return merged;
  },

  remapBoneRefs(layer, ids) {
    refs.get("skeleton")?.visit(layer, (_kind, id) => ids.get(id) ?? id);
  },
} satisfies Partial<typeof ProjectFile>;
