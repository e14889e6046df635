/** The pictures of drawings as files beside the document: as text they are a third larger, and slow to write and to parse. */

import { isSavedPicture, type SavedPicture } from "../../core/saved-picture";
import { util } from "../../core/util";
import type { ZipReader } from "../../engine/zip/api";
import type { ProjectJSON, SavedLayer } from "../../model/project/api";
import { isKnown } from "../../model/project/format/aside";
import { ProjectFile } from "./api";

export const ASSET = "@asset:";
/** Long enough for every drawing to have begun loading its picture. */
const KEEP_ADDRESSES = 60_000;

type SavedLayers = Partial<Pick<ProjectJSON, "layers" | "comps">>;

/** Every layer of the document, the root's first. */
export function savedLayers(json: SavedLayers) {
  return [json, ...(json.comps ?? [])].flatMap(({ layers }) => layers ?? []);
}

/** The picture of a drawing on its way out of the document. */
export interface TakenPicture {
  /** Entry name. */
  name: string;
  /** Null when there is none to be had: the document then holds the picture as text again. */
  file: Promise<Blob | null>;
}

/** Pictures of layers that this program doesn't know stand in the document as text. */
const textPicture = (address: string): SavedPicture => ({
  file: async () => (await fetch(address)).blob(),
  toJSON: () => address,
});

function pictureOf(png: unknown): SavedPicture | null {
  if (isSavedPicture(png)) return png;
  return typeof png === "string" && png.startsWith("data:") ? textPicture(png) : null;
}

const nameFor = (layerId: string): string => `drawings/${layerId}.png`;

/** The layer as `takePictures` will most likely leave it, while the picture itself is not asked for yet. */
export function withReference(layer: SavedLayer): SavedLayer {
  const { id, data } = layer;
  return pictureOf(data.png) ? { ...layer, data: { ...data, png: ASSET + nameFor(id) } } : layer;
}

/** Puts references in place of the pictures. */
export function takePictures(json: SavedLayers): TakenPicture[] {
  const used = new Set<string>();
  const taken: TakenPicture[] = [];
  for (const { id, data } of savedLayers(json)) {
    const picture = pictureOf(data.png);
    if (!picture) continue;
    let name = nameFor(id);
    // Older files may hold two layers of one id.
    for (let n = 2; used.has(name); n++) name = `drawings/${id}-${n}.png`;
    used.add(name);
    data.png = ASSET + name;
    const file = picture.file().catch(() => {
      data.png = picture.toJSON();
      return null;
    });
    taken.push({ name, file });
  }
  return taken;
}

const signatures = new WeakMap<Blob, string>();

/** Tells one picture from another: a PNG ends in checksums of its pixels. */
export async function signatureOf(file: Blob): Promise<string> {
  const known = signatures.get(file);
  if (known) return known;
  const end = new Uint8Array(await file.slice(-24).arrayBuffer());
  const signature = `${file.size}:${end.join(".")}`;
  signatures.set(file, signature);
  return signature;
}

/**
 * Lets the drawings load their pictures from the package; answers the addresses made for it. Layers that nobody
 * here can load keep the picture itself, to be saved with them again.
 */
export async function bindDrawings(
  json: SavedLayers,
  zip: Pick<ZipReader, "has" | "blob">,
): Promise<string[]> {
  const addresses: string[] = [];
  for (const layer of savedLayers(json)) {
    const { data } = layer;
    const png = data?.png;
    if (typeof png !== "string" || !png.startsWith(ASSET)) continue;
    const name = png.slice(ASSET.length);
    delete data.png;
    if (!zip.has(name)) continue;
    const picture = zip.blob(name, "image/png");
    if (!isKnown(layer)) {
      data.png = await util.dataAddress(picture);
      continue;
    }
    data.png = URL.createObjectURL(picture);
    addresses.push(data.png as string);
  }
  return addresses;
}

export function releaseLater(addresses: string[]): void {
  setTimeout(async () => {
    await ProjectFile.settled();
    addresses.forEach(URL.revokeObjectURL);
  }, KEEP_ADDRESSES);
}
