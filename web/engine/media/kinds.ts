import { extensionOf } from "../../core/formats";
import type { MediaKind } from "../../model/media-item";
import type { MediaApi } from "./api";

/** In the order in which they are tested. */
const KINDS: [MediaKind, string[]][] = [
  ["video", ["mp4", "webm", "mov", "m4v", "ogv", "mkv", "3gp"]],
  ["image", ["png", "jpg", "jpeg", "gif", "webp", "bmp", "svg", "avif"]],
  ["audio", ["mp3", "wav", "ogg", "oga", "m4a", "aac", "flac", "opus"]],
];

const TYPES = new Map(
  Object.entries({
    mp4: "video/mp4",
    m4v: "video/mp4",
    mov: "video/quicktime",
    webm: "video/webm",
    mkv: "video/x-matroska",
    ogv: "video/ogg",
    avi: "video/x-msvideo",
    mp3: "audio/mpeg",
    m4a: "audio/mp4",
    aac: "audio/aac",
    wav: "audio/wav",
    ogg: "audio/ogg",
    oga: "audio/ogg",
    opus: "audio/ogg",
    flac: "audio/flac",
    caf: "audio/x-caf",
    png: "image/png",
    jpg: "image/jpeg",
    jpeg: "image/jpeg",
    gif: "image/gif",
    webp: "image/webp",
    heic: "image/heic",
    avif: "image/avif",
    bmp: "image/bmp",
    svg: "image/svg+xml",
    psd: "image/vnd.adobe.photoshop",
  }),
);

const TYPE_OF_KIND: Partial<Record<MediaKind, string>> = { video: "video/mp4", audio: "audio/mpeg" };

export const kinds = {
  kindOf({ name, type }) {
    const extension = extensionOf(name).toLowerCase();
    const fits = ([kind, known]: [MediaKind, string[]]) =>
      type?.startsWith(`${kind}/`) || known.includes(extension);
    return KINDS.find(fits)?.[0];
  },

  mimeOf(name, kind) {
    return TYPES.get(extensionOf(name).toLowerCase()) ?? (kind && TYPE_OF_KIND[kind]) ?? "";
  },

  _isIOS() {
    const { userAgent, maxTouchPoints } = navigator;
    return /iPad|iPhone|iPod/.test(userAgent) || (userAgent.includes("Macintosh") && maxTouchPoints > 1);
  },
} satisfies Partial<MediaApi>;
