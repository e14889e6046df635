import { App } from "../../core/app";
import { Media } from "../../engine/media/api";
import { Zip, type ZipItem } from "../../engine/zip/api";
import type { MediaMeta } from "../../model/media-item";
import { Project } from "../../model/project/api";
import type { PackageInfo, PackageMediaEntry, ProjectFile } from "./api";
import { checksums, mediaEntry } from "./media-entry";
import { takePictures } from "./pictures";

export const DOCUMENT = "project.json";

type Entry = Omit<PackageMediaEntry, "offset" | "size">;

const info = (): PackageInfo => ({ format: "svl", version: 1, app: App.version });

/**
 * Returns the list of media for the saved document. Also adds the file of each readable medium to `items` (the files
 * that are written into the package), and its name and type to `entries`.
 *
 * Media with an id in `omittedIds` are marked as missing.
 */
function packMedia(items: ZipItem[], entries: Entry[], omittedIds: ReadonlySet<string>): MediaMeta[] {
  return Media.toJSON(true).map((meta) => {
    const item = Media.get(meta.id);
    const entry = omittedIds.has(meta.id) ? null : mediaEntry(item);
    if (!entry) return { ...meta, missing: true };
    const blob = item?.file as Blob;
    items.push({ name: entry.asset, blob, crc: checksums.get(blob) });
    entries.push({ id: meta.id, name: entry.asset, mime: entry.mime });
    return { ...meta, ...entry };
  });
}

export const building = {
  async settled() {
    const restored = Project.storedLayers().filter((layer) => App.layerType(layer)?.serialize);
    await Promise.allSettled(restored.map((layer) => App.layerType(layer)?.whenReady?.(layer)));
  },

  async buildPackage(onProgress, { without = new Set<string>() } = {}) {
    await App.ProjectFile.settled();
    const { revision } = App.state;
    const items: ZipItem[] = [];
    const entries: Entry[] = [];
    const json = Project.toJSON();
    json.package = info();
    json.media = packMedia(items, entries, without);
    for (const { name, file } of takePictures(json)) {
      const blob = await file;
      if (blob) items.push({ name, blob, crc: checksums.get(blob) });
    }
    items.unshift({ name: DOCUMENT, text: JSON.stringify(json) });
    const built = await Zip.build(items, { onProgress });
    const places = new Map(built.entries.map((entry) => [entry.name, entry]));
    for (const { name, blob } of items) if (blob) checksums.set(blob, places.get(name)!.crc);
    const mediaEntries = entries.map((entry) => {
      const { offset, size } = places.get(entry.name)!;
      return { ...entry, offset, size };
    });
    return { ...built, mediaEntries, revision };
  },
} satisfies Partial<typeof ProjectFile>;
