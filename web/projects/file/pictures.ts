/**
 * Stores the pictures of drawings as separate files beside the document. As text inside the document, the pictures
 * would be a third larger and slow to write and parse.
 */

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
  /**
   * Makes the document refer to another file of the package, which contains the same picture. Only for layers of hidden
   * compositions.
   */
  useFile?(name: string): void;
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

/** Replaces each drawing's picture in the document by a reference, and returns the pictures. */
export function takePictures(json: SavedLayers): TakenPicture[] {
  const hidden = new Set(savedLayers({ comps: json.comps?.filter(({ comp }) => comp.hidden) }));
  const usedNames = new Set<string>();
  const taken: TakenPicture[] = [];
  for (const layer of savedLayers(json)) {
    const { id, data } = layer;
    const picture = pictureOf(data.png);
    if (!picture) continue;
    let name = nameFor(id);
    // Documents of older versions may contain two layers with the same id.
    for (let n = 2; usedNames.has(name); n++) name = `drawings/${id}-${n}.png`;
    usedNames.add(name);
    data.png = ASSET + name;
    const file = picture.file().catch(() => {
      data.png = picture.toJSON();
      return null;
    });
    const useFile = (other: string) => {
      data.png = ASSET + other;
    };
    taken.push(hidden.has(layer) ? { name, file, useFile } : { name, file });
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
 * Returns the pictures' files. A hidden composition is a copy, so most of its drawings can use the files of others. Call
 * this before the document is written, because it changes the references there.
 */
export async function filesToWrite(
  pictures: readonly TakenPicture[],
): Promise<{ name: string; blob: Blob; signature: string }[]> {
  const names = new Map<string, string>();
  const files = [];
  for (const { name, file, useFile } of pictures) {
    const blob = await file;
    if (!blob) continue;
    const signature = await signatureOf(blob);
    const same = names.get(signature);
    if (same && useFile) useFile(same);
    else files.push({ name, blob, signature });
    names.set(signature, same ?? name);
  }
  return files;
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
  }, RELEASE_DELAY_MS);
}
