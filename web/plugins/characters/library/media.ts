import { App } from "../../../core/app";
import { pairOf } from "../../../core/geometry";
import type { Layer, MediaItem } from "../../../core/records";
import { takingTurns } from "../../../core/turns";
import { Media } from "../../../engine/media/api";
import { MEDIA_TYPES } from "../../../engine/media/kinds";
import { trueKindOf } from "../../../engine/media/true-kind";
import { Renderer } from "../../../engine/renderer/api";
import { ENDLESS_PICTURE, isEndlessPicture } from "../../../engine/svg/check";
import { limited } from "../../../engine/time-limit";
import type { MediaKind } from "../../../model/media-item";
import { currentDestination, type Destination } from "../../../model/moment";
import { Project } from "../../../model/project/api";
import type { DropPlace } from "../../../panels/api";
import { UI } from "../../../ui/api";
import { startJob } from "../../../ui/job";
import { CharLib, type CharLibApi, type LibraryItem, type MediaPayload } from "../library-api";
import { commitItem, newItemId, orShowError } from "./store";
import { thumbOfFile } from "./thumbnail";

const NAMELESS: Record<MediaKind, string> = { image: "Hình ảnh", audio: "Âm thanh", video: "Video" };
/**
 * File types that the file dialog offers. Extensions are listed too, because some browsers don't know all extensions
 * that belong to `image/*`, `audio/*` or `video/*`.
 */
const ACCEPT = Object.entries(MEDIA_TYPES)
  .flatMap(([kind, types]) => [`${kind}/*`, ...Object.keys(types).map((extension) => `.${extension}`)])
  .join();

const nameOf = (file: Blob): string => (file as Partial<File>).name ?? "";
const kindOf = (file: Blob): MediaKind | undefined => Media.kindOf({ name: nameOf(file), type: file.type });

/**
 * Reads size and duration of a file. Values that can't be read stay 0. Reading may take long for a large film. If the
 * user cancels it, the result is null.
 */
async function probe(file: Blob, kind: MediaKind): Promise<MediaItem | null> {
  const url = URL.createObjectURL(file);
  const found = { id: "", name: "", kind, size: file.size, width: 0, height: 0, duration: 0, url };
  const cancelled = new AbortController();
  const job = startJob("Đang đọc tệp cho thư viện", () => cancelled.abort());
  job.step(nameOf(file), 0);
  await limited(Media._probe(found, true), 0, "", cancelled.signal).catch(() => {});
  job.close();
  URL.revokeObjectURL(url);
  return cancelled.signal.aborted ? null : found;
}

/** Returns the file of a media item. Earlier versions stored it under the key "file". */
export const mediaBlob = ({ blobs }: LibraryItem): Blob | undefined => blobs["media"] ?? blobs["file"];

/**
 * Media are added to the project one at a time. If two copies of the same file were added at once, neither would be
 * found as a duplicate of the other.
 */
const inTurn = takingTurns();

async function addToProject(item: LibraryItem): Promise<MediaItem | null> {
  const stored = mediaBlob(item);
  if (!stored) return null;
  const { media } = item.payload as MediaPayload;
  const name = media?.fileName || item.name || "media";
  const file = new File([stored], name, { type: media?.mime || stored.type });
  // Earlier versions stored some sounds as films.
  const kind = (await trueKindOf(file)) ?? media?.kind ?? (item.category as MediaKind);
  const same = await Media.findSame(stored, kind);
  if (same) return same;
  const [added] = await Media.importFiles([file]);
  return added && added.kind !== "comp" ? added : null;
}

/**
 * Adds a layer that shows the medium. If the user has dropped the medium on the timeline, `place` adds the layer there.
 * If it was dropped on the viewer's picture, `point` is the position. Otherwise, the layer begins at the `destination`:
 * where the playhead was when the user inserted the medium.
 */
function insertLayer(medium: MediaItem, { point, place }: DropPlace, destination: Destination): Layer | null {
  if (place) return place([medium])[0] ?? null;
  return destination.edit(`Thêm ${medium.name}`, () => {
    // The first layer of a composition fills it, because the composition takes on the layer's size.
    const first = !App.project.layers.length;
    const layer = Project.addMedia(medium, destination.time);
    if (layer && point && !first) layer.pos = pairOf(point);
    return layer;
  });
}

export async function insertMedia(item: LibraryItem, where: DropPlace): Promise<Layer | null> {
  const destination = currentDestination();
  const medium = await CharLib.importToProject(item);
  if (!medium) {
    UI.toast(`Không chèn được media “${item.name}”`, "error");
    return null;
  }
  const layer = insertLayer(medium, where, destination);
  if (layer) UI.toast(`Đã chèn “${item.name}”${where.place ? " vào timeline" : ""}`, "ok");
  Renderer.request();
  return layer;
}

export async function pickMediaFiles(): Promise<void> {
  const files = await App.pickFiles("file-lib-media", ACCEPT, true);
  if (files.length) await CharLib.saveFiles(files);
}

export const media = {
  importToProject: (item) => inTurn(() => addToProject(item)),

  async saveMedia({ blob, file = blob, name, kind: given, thumb, fav = false, id = newItemId() }) {
    if (!file) {
      UI.toast("Không có tệp media để lưu", "warn");
      return null;
    }
    const kind = given ?? (await trueKindOf(file));
    if (!kind) {
      UI.toast("Chỉ lưu ảnh, âm thanh hoặc video vào thư viện", "warn");
      return null;
    }
    if (await isEndlessPicture(file)) {
      UI.toast(`Không đọc được tệp: ${nameOf(file)} (${ENDLESS_PICTURE})`, "error");
      return null;
    }
    const found = await probe(file, kind);
    if (!found) return null;
    const title = (name || nameOf(file) || NAMELESS[kind]).replace(/\.[a-z0-9]{1,5}$/i, "");
    const { width, height, duration, size } = found;
    const fileName = nameOf(file) || title;
    const now = Date.now();
    const item: LibraryItem = {
      id,
      kind: "media",
      fav,
      name: title,
      category: kind,
      skeleton: null,
      rigged: false,
      parts: [],
      thumb: thumb || (kind === "image" && (await thumbOfFile(file))) || found.thumb || "",
      created: now,
      updated: now,
      payload: {
        v: 1,
        kind: "media",
        media: { name: title, kind, width, height, duration, mime: file.type, fileName, size },
      },
      blobs: { media: file },
      appVersion: App.version,
    };
    return commitItem(item, `Đã lưu “${title}”`);
  },

  async saveFromProject(mediaId) {
    const item = Media.get(mediaId);
    if (!item) UI.toast("Không tìm thấy media", "warn");
    else if (item.missing || !item.file) UI.toast("Media này thiếu tệp gốc — hãy liên kết lại trước", "warn");
    else {
      const { file, name, kind } = item;
      // Thumbnails of the project's pictures have no transparency, so the library makes its own.
      const thumb = kind === "image" ? undefined : item.thumb;
      return CharLib.saveMedia({ file, name, kind, thumb });
    }
    return null;
  },

  async saveFiles(files) {
    const saved: LibraryItem[] = [];
    const media = files.filter(kindOf);
    for (const file of media) {
      const item = await orShowError(CharLib.saveMedia({ file }));
      if (item) saved.push(item);
    }
    if (!media.length) UI.toast("Không có tệp ảnh / âm thanh / video hợp lệ", "warn");
    return saved;
  },
} satisfies Partial<CharLibApi>;
