/*
 * Turns project files into library items and hands a mixed set of files to the importers that suit
 * them. A project is opened and checked, its compositions are collected with their pictures
 * embedded, its media files are copied out of the archive, and the resulting item is stored by
 * `commitItem`. Errors on this path are thrown up to `importSvl`, which reports them and returns
 * null, so one bad project doesn't stop the ones after it.
 */
import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import { util } from "../../../core/util";
import { Media } from "../../../engine/media/api";
import type { ZipReader } from "../../../engine/zip/api";
import type { MediaMeta } from "../../../model/media-item";
import type { ProjectJSON, SavedLayer } from "../../../model/project/api";
import { isProject } from "../../../model/project/format/load";
import { checkImported } from "../../../projects/file/damage";
import { ASSET } from "../../../projects/file/pictures";
import { isPackage, openZip, parseDocument, readDocument } from "../../../projects/file/read";
import { UI } from "../../../ui/api";
import { CharLib, type CharLibApi, type CharPayload, type LibraryItem } from "../library-api";
import { isSkeleton } from "./source";
import { commitItem, newItemId } from "./store";
import { thumbOfFile } from "./thumbnail";

const NO_PROJECT_FILE = "Tệp không phải dự án Kivrel (.kivrel / .svl)";
const EMPTY = "Tệp .kivrel / .svl không có bố cục";

/**
 * `zip` is null if the project file is plain text instead of an archive. Such a project has no
 * entries from which pictures or media could be read.
 */
interface Opened {
  json: ProjectJSON;
  zip: ZipReader | null;
}

async function openProjectFile(file: File): Promise<Opened> {
  const zip = (await isPackage(file)) ? await openZip(file) : null;
  const json = zip ? (await readDocument(file, zip)).json : parseDocument(await file.text());
  // Checked before anything else uses the document, for both forms of the file. The message
  // reaches the user through the toast in `importSvl`.
  if (!isProject(json)) throw new Error(NO_PROJECT_FILE);
  if (zip) checkImported(file, zip, json);
  return { json, zip };
}

/**
 * Stores a drawing's picture in its layer as a data URL. In the project file, the picture is a separate entry of the
 * zip archive, which the library doesn't store.
 */
async function withPicture(layer: SavedLayer, zip: ZipReader | null): Promise<SavedLayer> {
  const png = layer.data?.["png"];
  // A layer without a picture, or with one that isn't a reference to an archive entry, is kept
  // unchanged.
  if (typeof png !== "string" || !png.startsWith(ASSET)) return layer;
  const name = png.slice(ASSET.length);
  // The reference is taken out first, because it means nothing outside the archive. If the entry
  // is missing, the layer is kept without a picture instead of failing the import.
  const { png: _, ...data } = layer.data;
  if (!zip?.has(name)) return { ...layer, data };
  return { ...layer, data: { ...data, png: await util.dataAddress(zip.blob(name, "image/png")) } };
}

/** Returns the project's compositions by their ids, and the id of the root composition. */
async function compsOf({ json, zip }: Opened): Promise<Pick<CharPayload, "comps" | "main">> {
  const comps: CharPayload["comps"] = {};
  // If the project has a top-level composition, it comes first; the check for `i === 0` below
  // relies on this.
  const all = json.comp
    ? [{ comp: json.comp, layers: json.layers }, ...(json.comps ?? [])]
    : (json.comps ?? []);
  for (const [i, saved] of all.entries()) {
    // An entry either wraps its composition in `comp` or is the composition itself.
    const comp = saved.comp ?? saved;
    // Only the top-level composition can take the project's `rootId` or "MAIN" as its key; the
    // others have just their own id.
    const root = i === 0 && json.comp ? json.rootId || comp.id || "MAIN" : comp.id;
    // A composition without an id gets a numbered key: if two are already collected, it becomes
    // "C3".
    const key = root || `C${Object.keys(comps).length + 1}`;
    const layers = await Promise.all((saved.layers ?? []).map((layer) => withPicture(layer, zip)));
    // If two compositions have the same key, the first one wins.
    comps[key] ??= { comp, layers };
  }
  // `main` must be a key of `comps`, since `toItem` looks it up without a check. A `rootId` that
  // matches no composition is therefore ignored, and a project without compositions is refused.
  const main = json.rootId && comps[json.rootId] ? json.rootId : Object.keys(comps)[0];
  if (!main) throw new Error(EMPTY);
  return { comps, main };
}

/**
 * Returns null if the medium has no file in the archive. `toItem` then keeps its description in
 * `media`, but adds no blob.
 */
function fileOf({ asset, mime, fileName, name }: MediaMeta, zip: ZipReader | null): Blob | null {
  if (!asset || !zip?.has(asset)) return null;
  return zip.blob(asset, mime || Media.mimeOf(fileName || asset || name));
}

async function toItem(file: File): Promise<LibraryItem> {
  const opened = await openProjectFile(file);
  const { comps, main } = await compsOf(opened);
  const media: CharPayload["media"] = {};
  const blobs: LibraryItem["blobs"] = {};
  for (const meta of opened.json.media ?? []) {
    const { id, name, kind, width, height, duration = 0, mime = "", fileName = name } = meta;
    if (!id) continue;
    media[id] = { name, kind, width, height, duration, mime, fileName };
    const stored = fileOf(meta, opened.zip);
    if (stored) blobs[id] = stored;
  }
  const { comp, layers } = comps[main]!;
  const root = layers.find(({ rig }) => rig?.root);
  const skel = layers.some(isSkeleton);
  // The thumbnail comes from the first image whose file was found, as only those ids are in
  // `blobs`. Without one it stays empty.
  const picture = Object.keys(blobs).find((id) => media[id]!.kind === "image");
  // "Lan.kivrel" becomes "Lan". If nothing is left, as with a file called ".svl", the
  // composition's name is used.
  const name = file.name.replace(/\.(svl|kivrel)$/i, "").trim() || comp.name || "Nhân vật";
  const now = Date.now();
  return {
    id: newItemId(),
    kind: "char",
    fav: false,
    name,
    category: root || skel ? "nguoi" : "dovat",
    skeleton: root ? (root.rig!.skeleton ?? "real") : null,
    rigged: Boolean(root),
    skel,
    parts: Object.keys(root?.rig?.parts ?? {}) as LibraryItem["parts"],
    thumb: picture ? await thumbOfFile(blobs[picture]) : "",
    created: now,
    updated: now,
    payload: { v: 1, kind: "comp", main, comps, media, anim: true, rootId: root?.id ?? null },
    blobs,
    appVersion: App.version,
  };
}

export async function pickProjects(): Promise<void> {
  const files = await App.pickFiles("file-import-svl-lib", ".kivrel,.svl,application/zip", true);
  for (const file of files) await CharLib.importSvl(file);
}

export const projectFiles = {
  async importSvl(file) {
    if (!file) return null;
    try {
      const item = await toItem(file);
      // `await` is needed here: without it, a failure while storing would bypass the `catch`
      // below.
      return await commitItem(item, `Đã nhập “${item.name}” từ tệp dự án`);
    } catch (error) {
      console.error("[Thư viện]", error);
      UI.toast(`Không nhập được tệp .svl vào thư viện: ${reasonOf(error)}`, "error");
      return null;
    }
  },

  async importLibFiles(files) {
    const left = [...files];
    // Removes the matching files from `left` and returns them, so each file goes to one importer
    // only. The order of the calls decides who gets a file that several tests accept: libraries,
    // then projects, then the registered kinds in their sorted order.
    const take = (test: (file: File) => boolean) => {
      const taken = left.filter(test);
      for (const file of taken) left.splice(left.indexOf(file), 1);
      return taken;
    };
    const libraries = take(({ name }) => App.Formats.isLibName(name));
    const projects = take(({ name }) => App.Formats.isProjectName(name));
    const others = CharLib.fileKinds.sorted().map((kind) => ({ kind, taken: take(kind.test) }));
    for (const file of libraries) await CharLib.importFile(file);
    for (const file of projects) await CharLib.importSvl(file);
    for (const { kind, taken } of others) for (const file of taken) await kind.take(file);
    // Whatever nobody claimed is treated as media.
    if (left.length) await CharLib.saveFiles(left);
    if (!files.length) UI.toast("Không có tệp ảnh / âm thanh / video / .kivrel / .kivlib hợp lệ", "warn");
  },
} satisfies Partial<CharLibApi>;
