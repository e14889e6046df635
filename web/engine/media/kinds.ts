import { extensionOf } from "../../core/formats";
import type { MediaKind } from "../../model/media-item";
import type { MediaApi } from "./api";

/** Extensions of media files with their MIME types. `kindOf` tests the kinds in this order. */
export const MEDIA_TYPES: Record<MediaKind, Record<string, string>> = {
  video: {
    mp4: "video/mp4",
    webm: "video/webm",
    mov: "video/quicktime",
    m4v: "video/mp4",
    mkv: "video/x-matroska",
    ogv: "video/ogg",
    avi: "video/x-msvideo",
    "3gp": "video/3gpp",
  },
  image: {
    png: "image/png",
    jpg: "image/jpeg",
    jpeg: "image/jpeg",
    webp: "image/webp",
    gif: "image/gif",
    bmp: "image/bmp",
    svg: "image/svg+xml",
    avif: "image/avif",
  },
  audio: {
    mp3: "audio/mpeg",
    wav: "audio/wav",
    m4a: "audio/mp4",
    aac: "audio/aac",
    ogg: "audio/ogg",
    oga: "audio/ogg",
    opus: "audio/ogg",
    flac: "audio/flac",
    caf: "audio/x-caf",
  },
};
const KINDS = Object.keys(MEDIA_TYPES) as MediaKind[];

/** MIME types by extension, including those of pictures that browsers can't show. */
const TYPES = new Map([
  ...Object.values(MEDIA_TYPES).flatMap((types) => Object.entries(types)),
  ["heic", "image/heic"],
  ["psd", "image/vnd.adobe.photoshop"],
] as [string, string][]);

const TYPE_OF_KIND: Partial<Record<MediaKind, string>> = { video: "video/mp4", audio: "audio/mpeg" };

export const kinds = {
  kindOf({ name, type }) {
    const extension = extensionOf(name).toLowerCase();
    return KINDS.find((kind) => type?.startsWith(`${kind}/`) || Object.hasOwn(MEDIA_TYPES[kind], extension));
  },

  mimeOf(name, kind) {
    return TYPES.get(extensionOf(name).toLowerCase()) ?? (kind && TYPE_OF_KIND[kind]) ?? "";
  },

  _isIOS() {
    const { userAgent, maxTouchPoints } = navigator;
    return /iPad|iPhone|iPod/.test(userAgent) || (userAgent.includes("Macintosh") && maxTouchPoints > 1);
  },
} satisfies Partial<MediaApi>;
