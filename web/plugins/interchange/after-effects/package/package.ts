import type { Bitmap } from "../../../../core/bitmap";
import type { Layer, MediaItem } from "../../../../core/records";
import { Media } from "../../../../engine/media/api";
import { encodePicture } from "../../../../layers/drawing/encode";
import type { AEMedia, AEPackageFile } from "../../after-effects-api";
import { extOf, Paths, safeFile } from "./names";
import { pictureFile } from "./picture-file";
import { sameBytes } from "./same-bytes";

/** Extensions of formats that After Effects can't import. */
const UNREADABLE = [".webm", ".ogg", ".oga", ".ogv", ".opus", ".mkv"];
const ADVICE =
  "mà After Effects KHÔNG nhập được. Hãy chuyển sang .mp4 (H.264) / .mov (video) hoặc .wav / .mp3 (âm thanh) " +
  "rồi nhập lại vào app và xuất lại; nếu không lớp này sẽ là hình giữ chỗ màu đỏ.";

const EXT_OF_TYPE: Partial<Record<string, string>> = {
  "image/png": ".png",
  "image/jpeg": ".jpg",
  "image/gif": ".gif",
  "image/webp": ".webp",
  "video/mp4": ".mp4",
  "video/webm": ".webm",
  "audio/mpeg": ".mp3",
  "audio/wav": ".wav",
  "audio/x-wav": ".wav",
  "audio/ogg": ".ogg",
};
const EXT_OF_KIND = { image: ".png", video: ".mp4", audio: ".wav" } as const;

const nameOf = ({ file, name }: MediaItem): string => (file instanceof File && file.name) || name;

function packedName(item: MediaItem): string {
  const name = safeFile(nameOf(item));
  if (extOf(name)) return name;
  return name + (EXT_OF_TYPE[item.file?.type ?? ""] ?? EXT_OF_KIND[item.kind] ?? ".png");
}

export async function pngOf(picture: Bitmap | HTMLCanvasElement | ImageBitmap): Promise<Blob> {
  try {
    return await encodePicture(picture);
  } catch (error) {
    throw new Error("Không tạo được PNG", { cause: error });
  }
}

/**
 * Collects the files for the exported package, each file once. Their contents are read only when the package is
 * written.
 */
export class Package {
  readonly files: AEPackageFile[] = [];
  readonly media: AEMedia[] = [];
  readonly paths = new Paths();
  drawings = 0;
  puppetFrames = 0;
  /**
   * For each media item of the project, the id of its file in the exported package. Null if the item's file is
   * missing.
   */
  readonly #entryIds = new Map<string, Promise<string | null>>();
  readonly #packed: { item: MediaItem; id: string }[] = [];

  constructor(private readonly warn: (text: string) => void) {}

  /**
   * Adds the file of a media item to the exported package, unless the package contains it already. Returns the file's
   * id in the package, or null if the file is missing.
   */
  mediaFor(mediaId: string | undefined): Promise<string | null> {
    const key = mediaId ?? "";
    const known = this.#entryIds.get(key) ?? this.#addMedia(key);
    this.#entryIds.set(key, known);
    return known;
  }

  async #addMedia(mediaId: string): Promise<string | null> {
    const item = Media.get(mediaId);
    if (!item?.file || item.missing) {
      const name = item?.name ?? mediaId;
      this.warn(`Thiếu tệp media "${name}" — lớp sẽ là hình giữ chỗ màu đỏ trong AE`);
      return null;
    }
    for (const packed of this.#packed) {
      const hasSameNameAndSize =
        nameOf(packed.item) === nameOf(item) && packed.item.file!.size === item.file.size;
      // Different folders often contain uncompressed sounds or pictures with equal names and sizes, so compare the
      // files' contents.
      if (hasSameNameAndSize && (await sameBytes(packed.item.file!, item.file))) return packed.id;
    }
    const requestedName = packedName(item);
    const { blob, name } =
      item.kind === "image"
        ? await pictureFile(item.file, requestedName)
        : { blob: item.file, name: requestedName };
    const ext = extOf(name);
    if (UNREADABLE.includes(ext)) this.warn(`Tệp "${name}" định dạng ${ext} ${ADVICE}`);
    const id = `m:${mediaId}`;
    const path = this.paths.unique("media/", name);
    this.files.push({ path, blob });
    this.media.push({ id, file: path, kind: item.kind });
    this.#packed.push({ item, id });
    return id;
  }

  /** Adds a picture that has no file of its own, such as a drawing. */
  async addPicture(layer: Layer, picture: Bitmap | ImageBitmap): Promise<string> {
    const blob = await pngOf(picture);
    const id = `d:${layer.id}`;
    const path = this.paths.unique("media/drawings/", `${safeFile(layer.name)}_${layer.id}.png`);
    this.files.push({ path, blob });
    this.media.push({ id, file: path, kind: "image" });
    this.drawings++;
    return id;
  }
}
