import { App } from "../../core/app";
import type { Composition, MediaItem } from "../../core/records";
import { Media } from "../../engine/media/api";
import { Project } from "../../model/project/api";
import { namedBy } from "../../model/refs";
import { UI } from "../../ui/api";
import { freeName } from "../files/free-name";

const MAX_NAMES = 6;

/** Returns the ids of all media in the composition and in the compositions nested in it. */
function mediaIn({ id }: Composition): Set<string> {
  const inside = Project.allComps().filter((one) => Project.compUses(id, one.id));
  return new Set(inside.flatMap(({ layers }) => layers.flatMap((layer) => [...namedBy(layer, "media")])));
}

function warn(lost: readonly MediaItem[]): void {
  const names = lost.slice(0, MAX_NAMES).map(({ name }) => `"${name}"`);
  const others = lost.length > MAX_NAMES ? ` và ${lost.length - MAX_NAMES} tệp khác` : "";
  UI.toast(`Tệp xuất ra thiếu ${lost.length} media không đọc được: ${names.join(", ")}${others}.`, "warn");
}

/**
 * Prepares the media of an export, since files may have been moved or deleted. Warns about media that can't be read.
 */
export async function prepareMedia(comp: Composition): Promise<void> {
  const unreadable = (await App.ProjectFile?.rescueMedia?.()) ?? [];
  const used = mediaIn(comp);
  const lost = Media.list().filter(
    (item) => used.has(item.id) && (item.missing || unreadable.includes(item)),
  );
  if (lost.length) warn(lost);
}

/**
 * Returns a name for an exported file that differs from the names of all media files of the project, so that the export
 * doesn't replace one of them.
 */
export function exportName(wanted: string): string {
  const nameOf = ({ name, file }: MediaItem) => (file as Partial<File> | undefined)?.name ?? name;
  return freeName(wanted, Media.list().map(nameOf));
}
