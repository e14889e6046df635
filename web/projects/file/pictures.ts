/**
 * Stores the pictures of drawings as separate files beside the document. As text inside the document, the pictures
 * would be a third larger and slow to write and parse.
 */

import type { LayerData } from "../../core/records";
import { isSavedPicture, type SavedPicture } from "../../core/saved-picture";
import { util } from "../../core/util";
import type { ZipReader } from "../../engine/zip/api";
import type { ProjectJSON, SavedLayer } from "../../model/project/api";
import { isKnown } from "../../model/project/format/aside";
import { ProjectFile } from "./api";

export const ASSET = "@asset:";
/**
 * Milliseconds after which the object URLs of the drawings' pictures are released. By then every drawing has started
 * to load its picture.
 */
const RELEASE_DELAY_MS = 60_000;

type SavedLayers = Partial<Pick<ProjectJSON, "layers" | "comps">>;

/** Returns every layer of the document, those of the root composition first. */
export function savedLayers(json: SavedLayers) {
  return [json, ...(json.comps ?? [])].flatMap(({ layers }) => layers ?? []);
}

/** A drawing's picture that was taken out of the document to be stored as a file. */
export interface TakenPicture {
  /** Name of the file inside the package. */
  name: string;
  /**
   * The picture's file. Null if the picture can't be read; the document then contains the picture as text (a data
   * URL).
   */
  file: Promise<Blob | null>;
}

/**
 * Wraps a picture that the document contains as text (a data URL). Only layers whose type is unknown to this version
 * still have such a picture.
 */
const textPicture = (address: string): SavedPicture => ({
  file: async () => (await fetch(address)).blob(),
  toJSON: () => address,
});

function pictureOf(png: unknown): SavedPicture | null {
  if (isSavedPicture(png)) return png;
  return typeof png === "string" && png.startsWith("data:") ? textPicture(png) : null;
}

const nameFor = (layerId: string): string => `drawings/${layerId}.png`;

/**
 * Returns a copy of the layer that contains the name of the picture's file instead of the picture. The name is the
 * same as the one that `takePictures` writes when the project is saved.
 */
export function withReference(layer: SavedLayer): SavedLayer {
  const { id, data } = layer;
  return pictureOf(data.png) ? { ...layer, data: { ...data, png: ASSET + nameFor(id) } } : layer;
}

/**
 * Lets a drawing use the picture file (`png`) of another drawing. If both also have the same strokes, the drawing
 * stores the file's name in place of its strokes, so that they aren't saved twice.
 */
function sharePicture(data: LayerData, { png, strokes }: LayerData): void {
  data.png = png;
  if (strokes && data.strokes === strokes) data.strokes = png;
}

/**
 * Replaces each drawing's picture in the document by a reference, and returns the pictures. Layers of hidden
 * compositions are copies of other layers. If such a copy still has the same picture, both refer to one file.
 */
export function takePictures(json: SavedLayers): TakenPicture[] {
  const copies = new Set(savedLayers({ comps: json.comps?.filter(({ comp }) => comp.hidden) }));
  const usedNames = new Set<string>();
  /** For each picture: the data of all layers that share its file. */
  const dataByPicture = new Map<SavedPicture, LayerData[]>();
  const taken: TakenPicture[] = [];
  for (const layer of [...savedLayers(json).filter((one) => !copies.has(one)), ...copies]) {
    const { id, data } = layer;
    const picture = pictureOf(data.png);
    if (!picture) continue;
    const sharingLayers = copies.has(layer) ? dataByPicture.get(picture) : undefined;
    if (sharingLayers) {
      sharePicture(data, sharingLayers[0]!);
      sharingLayers.push(data);
      continue;
    }
    let name = nameFor(id);
    // Documents of older versions may contain two layers with the same id.
    for (let n = 2; usedNames.has(name); n++) name = `drawings/${id}-${n}.png`;
    usedNames.add(name);
    data.png = ASSET + name;
    const sharing = [data];
    dataByPicture.set(picture, sharing);
    const file = picture.file().catch(() => {
      const text = picture.toJSON();
      for (const one of sharing) one.png = text;
      return null;
    });
    taken.push({ name, file });
  }
  return taken;
}

const signatures = new WeakMap<Blob, string>();

/**
 * Returns a short text that differs for different pictures. The last 24 bytes are enough, because a PNG ends with
 * checksums of its pixels.
 */
export async function signatureOf(file: Blob): Promise<string> {
  const known = signatures.get(file);
  if (known) return known;
  const end = new Uint8Array(await file.slice(-24).arrayBuffer());
  const signature = `${file.size}:${end.join(".")}`;
  signatures.set(file, signature);
  return signature;
}

/**
 * Gives each drawing an object URL from which its picture loads. Returns the URLs, to be released later.
 *
 * Layers of unknown types get the picture itself instead, so that the next save can write it again.
 */
export async function bindDrawings(
  json: SavedLayers,
  zip: Pick<ZipReader, "has" | "blob">,
): Promise<string[]> {
  /** Address of each picture file, by its name. */
  const addresses = new Map<string, string>();
  for (const layer of savedLayers(json)) {
    const { data } = layer;
    const png = data?.png;
    if (typeof png !== "string" || !png.startsWith(ASSET)) continue;
    const name = png.slice(ASSET.length);
    delete data.png;
    if (!zip.has(name)) continue;
    if (!isKnown(layer)) {
      data.png = await util.dataAddress(zip.blob(name, "image/png"));
      continue;
    }
    const address = addresses.get(name) ?? URL.createObjectURL(zip.blob(name, "image/png"));
    data.png = address;
    addresses.set(name, address);
  }
  return [...addresses.values()];
}

export function releaseLater(addresses: string[]): void {
  setTimeout(async () => {
    await ProjectFile.settled();
    addresses.forEach(URL.revokeObjectURL);
  }, RELEASE_DELAY_MS);
}
