import { App } from "../../core/app";
import type { CompData, MediaItem } from "../../core/records";
import { isSameName } from "../../core/text";
import { type CompItem, type MediaMeta, notSaved } from "../../model/media-item";
import { documentSections, Project } from "../../model/project/api";
import { neededByCut } from "../../model/project/cut-comps";
import { usersOf } from "../../model/ref-users";
import { UI } from "../../ui/api";
import { releaseAddress } from "./address";
import { Media, type MediaApi } from "./api";
import { movedFiles, noteSameContainer } from "./moved";

const COMP = "comp:";

/** Items that the user has removed from the project. Clips that use these items may come back, for example by undo. */
const removedItems = new Map<string, MediaItem>();

export const removedMedia = (): MediaItem[] => [...removedItems.values()];

App.on("project:changed", ({ restored, structure }) => {
  const back = restored || structure ? [...removedItems.values()].filter(({ id }) => Media.inUse(id)) : [];
  for (const item of back) {
    removedItems.delete(item.id);
    if (item.file) item.url = URL.createObjectURL(item.file);
    Media.items.set(item.id, item);
    Project.reinitMedia(item.id);
  }
  if (back.length) App.emit("media:changed");
});

const IN_USE = "Media đang được dùng trong timeline, hãy xóa lớp trước.";

/** Replaces the whole library. Running imports stop when they notice the new map, since their project is closed. */
function replaceAll(items: readonly MediaItem[]): void {
  removedItems.clear();
  Media.items = new Map(items.map((item) => [item.id, item]));
  Media._n = highestId(items);
  App.emit("media:replaced", {});
}

const highestId = (items: readonly MediaItem[]): number =>
  items.reduce((highest, { id }) => Math.max(highest, Project.idNum(id)), 0);

/**
 * Saves the highest number that any medium of the project has had as its id, unless a present medium has it. No new
 * medium may get the id of a removed one: the removed film may still be stored for a backup, and the new film would
 * replace it there.
 */
documentSections.add({
  id: "lastMediaId",
  save: () => (Media._n > highestId(Media.list()) ? Media._n : undefined),
  load(saved) {
    if (Number.isSafeInteger(saved)) Media._n = Math.max(Media._n, Project.idNum(saved as number));
  },
});

const missingItem = (meta: MediaMeta): MediaItem => ({
  ...meta,
  file: undefined,
  url: undefined,
  missing: true,
});

/**
 * When a project is opened, looks for its media in `previousItems`, the media of the project that was open before.
 * The files of media that are found there can be used again.
 *
 * Media are recognised by name and kind, and if possible by size. Each previous item is used only once.
 */
function matchByName(
  list: readonly MediaMeta[],
  previousItems: readonly MediaItem[],
): Map<MediaMeta, MediaItem> {
  const found = new Map<MediaMeta, MediaItem>();
  const unusedItems = new Set(previousItems.filter((item) => !item.missing));
  const match = (fits: (meta: MediaMeta, item: MediaItem) => boolean) => {
    for (const meta of list) {
      const same = (item: MediaItem) =>
        isSameName(item.name, meta.name) && item.kind === meta.kind && fits(meta, item);
      const item = found.has(meta) ? undefined : [...unusedItems].find(same);
      if (item) found.set(meta, item);
      if (item) unusedItems.delete(item);
    }
  };
  match((meta, item) => meta.size === item.size);
  match(() => true);
  return found;
}

function compItem(id: string): CompItem | undefined {
  const comp = Project.getCompData(id)?.comp;
  if (!comp) return undefined;
  const { name, duration, width, height, fps } = comp;
  return { kind: "comp", id, compId: id, name, duration, width, height, fps };
}

export const library = {
  get(id) {
    return id ? Media.items.get(id) : undefined;
  },

  list() {
    return [...Media.items.values()];
  },

  inUse(id) {
    return usersOf("media", id).length > 0;
  },

  remove(id) {
    const item = Media.get(id);
    if (!item) return;
    const users = usersOf("media", id);
    if (users.length) {
      UI.toast(neededByCut(users, "media") ?? IN_USE, "error");
      return;
    }
    releaseAddress(item);
    removedItems.set(id, item);
    Media.items.delete(id);
    // Removing an item is no undo step. So the message doesn't suggest Undo, which would revert another edit.
    UI.toast(`Đã xóa "${item.name}" khỏi dự án (không clip nào dùng). Cần lại thì nhập tệp lần nữa.`);
    App.markDirty(true);
    App.emit("media:changed");
  },

  toJSON(withThumb) {
    return Media.list().map((item) => {
      const saved: Record<string, unknown> = {};
      // This runs with each save, and a plain loop is fastest.
      for (const field in item) {
        const value = item[field as keyof MediaItem];
        if (value === undefined || value === null || notSaved.has(field)) continue;
        if (withThumb || field !== "thumb") saved[field] = value;
      }
      return saved as never;
    });
  },

  fromJSON(list, previous) {
    const earlier = [...previous.values()];
    const matches = matchByName(list, earlier);
    const items = list.map((meta) => {
      const match = matches.get(meta);
      if (!match) return missingItem(meta);
      const { url, file, thumb } = match;
      return { ...missingItem(meta), url, file, thumb, missing: false };
    });
    const kept = new Set(matches.values());
    for (const item of earlier) if (!kept.has(item)) releaseAddress(item);
    replaceAll(items);
  },

  fromPackage(list, zip, memory) {
    const earlier = Media.list();
    const items = list.map((saved) => {
      const { asset, mime, ...meta } = saved;
      if (!asset || !zip.has(asset)) return missingItem(meta);
      const name = meta.fileName || meta.name;
      const type = mime || Media.mimeOf(meta.fileName || asset || meta.name, meta.kind);
      const bytes = memory?.get(asset);
      const content = zip.blob(asset, type);
      const file = noteSameContainer(new File([bytes ?? content], name, { type }), content);
      return { ...meta, file, url: URL.createObjectURL(file), size: file.size, missing: false };
    });
    replaceAll(items);
    earlier.forEach(releaseAddress);
  },

  rebind(id, blob, type) {
    const item = Media.get(id);
    if (!item) return;
    const { file } = item;
    const name = (file as File | undefined)?.name || item.name;
    releaseAddress(item);
    const own = new File([blob], name, { type: type || Media.mimeOf(name, item.kind) });
    item.file = noteSameContainer(own, blob);
    item.missing = false;
    if (file) movedFiles.set(file, item.file);
    item.url = URL.createObjectURL(item.file);
  },

  dragItem(id) {
    return id.startsWith(COMP) ? compItem(id.slice(COMP.length)) : Media.get(id);
  },

  groupComp(group) {
    const made = Media.list().filter((item) => item.group === group && item.svlComp);
    const named = made.find((item) => Project.getCompData(item.svlComp));
    if (named) return named.svlComp;
    if (!App.Formats.isProjectName(group)) return undefined;
    const name = group.replace(/\.[^.]+$/, "");
    const { rootId } = App.project;
    const isMeant = ({ id, comp }: CompData & { id: string }) => id !== rootId && isSameName(comp.name, name);
    return Project.allComps().find(isMeant)?.id;
  },

  reset() {
    Media.list().forEach(releaseAddress);
    replaceAll([]);
    App.emit("media:changed");
  },
} satisfies Partial<MediaApi>;
