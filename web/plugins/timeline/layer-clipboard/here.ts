/**
 * Finds the media, compositions and layers of the open project that correspond to the ones that copied layers use.
 * Ids can't be compared between projects, because each project numbers its objects from the beginning.
 */

import { App } from "../../../core/app";
import type { Layer, MediaItem } from "../../../core/records";
import { someOf } from "../../../core/text";
import { util } from "../../../core/util";
import { type IncomingMedium, Media } from "../../../engine/media/api";
import { currentFile } from "../../../engine/media/moved";
import { Project, type SavedComp } from "../../../model/project/api";
import { equalsCopy } from "../../../model/project/format/kept";
import { namedByAny } from "../../../model/ref-users";
import {
  ASSET,
  bindDrawings,
  releaseLater,
  signatureOf,
  type TakenPicture,
} from "../../../projects/file/pictures";
import { UI } from "../../../ui/api";
import type { LayerClipboard } from "../layer-clipboard-api";
import { compsShown, copyComps, shownCompId } from "./shown";

type Ids = Map<string, string>;

interface ProjectMapping {
  mark: symbol;
  /**
   * Each map contains ids of the copied layers' project as keys, and the matching ids of the open project as values.
   */
  media: Ids;
  comps: Ids;
  layers: Ids;
  /**
   * Nested compositions that the copied layers show and that the open project doesn't contain. They are ready to be
   * added to the project when the layers are pasted.
   */
  ready: readonly SavedComp[];
}

const mappings = new WeakMap<LayerClipboard, ProjectMapping>();

export function mappingFor(clip: LayerClipboard): ProjectMapping {
  const { mark } = App.project;
  const existing = mappings.get(clip);
  if (existing?.mark === mark) return existing;
  const mapping: ProjectMapping = { mark, media: new Map(), comps: new Map(), layers: new Map(), ready: [] };
  mappings.set(clip, mapping);
  return mapping;
}

/** Whether the project from which the layers were copied is still open. */
export const isFromOpenProject = ({ mark }: LayerClipboard): boolean => mark === App.project.mark;

function idInOpenProject(
  clip: LayerClipboard,
  id: string,
  ids: Ids,
  has: (id: string) => boolean,
): string | null {
  if (isFromOpenProject(clip) && has(id)) return id;
  const other = ids.get(id);
  return other && has(other) ? other : null;
}

export const mediumInOpenProject = (clip: LayerClipboard, id: string): string | null =>
  idInOpenProject(clip, id, mappingFor(clip).media, (one) => Media.items.has(one));

export const compInOpenProject = (clip: LayerClipboard, id: string): string | null =>
  idInOpenProject(clip, id, mappingFor(clip).comps, (one) => App.project.comps.has(one));

interface Missing {
  comps: Map<string, SavedComp>;
  media: IncomingMedium[];
}

/** Returns the media and compositions that the copied layers need, but that don't exist in the open project. */
export function missingFor(clip: LayerClipboard, layers: readonly Layer[] = clip.layers): Missing {
  const { shown } = clip;
  const saved = new Map(shown.comps.map((one) => [one.comp.id, one]));
  const comps = compsShown(layers, (id) => (compInOpenProject(clip, id) ? null : saved.get(id)));
  const inside = [...comps.values()].flatMap((one) => one.layers as Layer[]);
  const usedMediaIds = namedByAny([...layers, ...inside], "media");
  const media = shown.media.filter(
    ({ meta: { id } }) => usedMediaIds.has(id) && !mediumInOpenProject(clip, id),
  );
  return { comps, media };
}

async function filesOf(pictures: readonly TakenPicture[]): Promise<Map<string, Blob>> {
  const files = new Map<string, Blob>();
  for (const { name, file } of pictures) {
    const blob = await file;
    if (blob) files.set(name, blob);
  }
  return files;
}

async function signaturesOf(pictures: readonly TakenPicture[]): Promise<Map<string, string>> {
  const signatures = new Map<string, string>();
  for (const [name, file] of await filesOf(pictures)) signatures.set(ASSET + name, await signatureOf(file));
  return signatures;
}

/**
 * The user may have closed the project from which the layers were copied, and opened it again. Finds its compositions
 * that haven't changed since copying, so that pasting doesn't add them a second time.
 */
async function findReopened(clip: LayerClipboard, { media, comps, layers }: ProjectMapping): Promise<void> {
  const missingComps = missingFor(clip).comps;
  const currentCopies = copyComps([...missingComps.keys()].flatMap((id) => Project.getCompData(id) ?? []));
  if (!currentCopies.comps.length) return;
  const before = await signaturesOf(clip.shown.pictures);
  const after = await signaturesOf(currentCopies.pictures);
  const isSame = (one: SavedComp) =>
    equalsCopy(one, missingComps.get(one.comp.id)) &&
    one.layers.every(({ data: { png } }) => before.get(String(png)) === after.get(String(png))) &&
    [...namedByAny(one.layers as Layer[], "media")].every((id) => media.get(id) === id);
  const same = new Map(currentCopies.comps.filter(isSame).map((one) => [one.comp.id, one]));
  const isOther = (id: string | null | undefined) => Boolean(id) && !same.has(id!) && comps.get(id!) !== id;
  const showsOther = (one: SavedComp) => one.layers.some((layer) => isOther(shownCompId(layer as Layer)));
  const next = () => [...same.values()].find(showsOther);
  for (let one = next(); one; one = next()) same.delete(one.comp.id);
  for (const [id, one] of same) {
    comps.set(id, id);
    for (const layer of one.layers) layers.set(layer.id, layer.id);
  }
}

function tellLost(media: readonly MediaItem[]): void {
  const lost = media.filter(({ missing }) => missing);
  if (!lost.length) return;
  const names = someOf(lost.map(({ name }) => `"${name}"`));
  const text = `Không đọc được tệp gốc của ${names}: hãy nhập lại tệp (cùng tên) để lớp vừa dán hiện hình.`;
  UI.toast(text, "warn");
}

async function addMissing(clip: LayerClipboard, media: readonly IncomingMedium[]): Promise<void> {
  const mapping = mappingFor(clip);
  // The media may be parts of a project file that was replaced by a save since the layers were copied. `currentFile`
  // finds them in the new file.
  const files = media.map(({ meta, file }) => ({ meta, file: file && currentFile(file) }));
  const { ids } = await Media.bringIn(files);
  for (const [from, to] of ids) mapping.media.set(from, to);
  tellLost([...ids.values()].flatMap((id) => Media.get(id) ?? []));
  if (!isFromOpenProject(clip)) await findReopened(clip, mapping);
  const pictures = await filesOf(clip.shown.pictures);
  const comps = util.clone([...missingFor(clip).comps.values()]);
  const zip = { has: (name: string) => pictures.has(name), blob: (name: string) => pictures.get(name)! };
  releaseLater(await bindDrawings({ comps }, zip));
  mapping.ready = comps;
}

/**
 * Copied layers may need media and compositions that the open project lacks. Adds these media to the project and loads
 * the pictures of these compositions. Call this before pasting. Returns null if nothing is missing.
 */
export function bring(clip: LayerClipboard): Promise<void> | null {
  const { comps, media } = missingFor(clip);
  return comps.size || media.length ? addMissing(clip, media) : null;
}
