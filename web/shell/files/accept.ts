import { MEDIA_TYPES } from "../../engine/media/kinds";
import type { MediaKind } from "../../model/media-item";
import type { PickerType } from "./api";

const extensionsOfKind = (kind: MediaKind): string[] =>
  Object.keys(MEDIA_TYPES[kind]).map((extension) => `.${extension}`);

const GROUPS: Record<string, string[]> = {
  "video/*": extensionsOfKind("video"),
  "image/*": extensionsOfKind("image"),
  "audio/*": extensionsOfKind("audio"),
  "image/png": [".png"],
  "image/jpeg": [".jpg", ".jpeg"],
  "image/webp": [".webp"],
  "video/mp4": [".mp4"],
  "video/webm": [".webm"],
  "audio/mpeg": [".mp3"],
  "audio/wav": [".wav"],
  "application/json": [".json"],
};

/**
 * Media types for the browser's file dialog, which requires one for each list of extensions. The first entry that
 * contains one of the accepted extensions is used.
 */
const TYPES: [string, string[]][] = [
  ["video/mp4", [".mp4", ".webm", ".mov"]],
  ["audio/mpeg", [".mp3", ".wav"]],
  ["image/png", [".png", ".jpg"]],
  ["application/x-kivrel", [".kivrel", ".svl"]],
  ["application/x-kivlib", [".kivlib", ".vqlib"]],
  ["application/x-kivmotion", [".kivmotion", ".svlmotion"]],
  ["application/x-kivfx", [".kivfx", ".svlfx"]],
  ["application/json", [".json"]],
];

const DESCRIPTION = "Tệp Kivrel";
export const EVERY_FILE = [{ name: "Tất cả tệp", extensions: ["*"] }];

/** Converts an accept list such as "image/*,.psd" into extensions with their dots. */
export function extensionsOf(accept = ""): string[] {
  const entries = accept.split(/[,;]/).map((entry) => entry.trim().toLowerCase());
  const known = entries.flatMap((entry) => GROUPS[entry] ?? (/^\.\w{1,12}$/.test(entry) ? [entry] : []));
  return [...new Set(known)];
}

/**
 * Returns the file types for the browser's file dialog. `accept` is a list such as ".png,image/*". Returns undefined
 * if the list contains no known type.
 */
export function pickerTypes(accept?: string, description = DESCRIPTION): PickerType[] | undefined {
  const extensions = extensionsOf(accept);
  if (!extensions.length) return undefined;
  const type = TYPES.find(([, some]) => some.some((ext) => extensions.includes(ext)))?.[0];
  return [{ description, accept: { [type ?? "application/octet-stream"]: extensions } }];
}

/**
 * Returns the file types for the desktop window's file dialog. `accept` is a list such as ".png,image/*". Returns
 * undefined if the list contains no known type.
 */
export function hostFilters(accept?: string, description = DESCRIPTION) {
  const extensions = extensionsOf(accept).map((ext) => ext.slice(1));
  if (!extensions.length) return undefined;
  return [{ name: description, extensions }, ...EVERY_FILE];
}

/**
 * Returns the `accept` attribute for file inputs on tablets. The attribute is empty, which allows all files, if
 * `accept` contains types that tablets don't know: their dialogs would grey out such files.
 */
export const withoutUnknown = (accept = ""): string =>
  /\.(svl|vqlib|psd|psb|vqbrush|json|zip)\b/i.test(accept) ? "" : accept;
