/*
 * Gathers the folders that the dialog offers as shortcuts: the home folder, the user's own folders
 * and drives, and apart from these the recent folders. Recent folders are checked against a fresh
 * list of the others, so no path appears in both.
 */
import { existsSync, readdirSync } from "node:fs";
import { homedir, userInfo } from "node:os";
import { basename, join, resolve } from "node:path";
import { userFolder } from "../folders";
import type { Place } from "./types";

const USER_FOLDERS = [
  ["Màn hình nền", "Desktop"],
  ["Tài liệu", "Documents"],
  ["Tải xuống", "Downloads"],
  ["Ảnh", "Pictures"],
  ["Video", "Videos"],
] as const;
const MAX_RECENT_FOLDERS = 6;

function inside(folder: string): Place[] {
  try {
    return readdirSync(folder).map((name) => ({ name, path: join(folder, name) }));
  } catch {
    // A folder that is missing or can't be read adds no places, so the possible mount folders
    // needn't be checked first.
    return [];
  }
}

/** Returns the drives and the connected storage devices. */
function drives(): Place[] {
  if (process.platform === "darwin") return inside("/Volumes");
  if (process.platform === "win32") {
    const letters = Array.from({ length: 26 }, (_, i) => `${String.fromCharCode(65 + i)}:\\`);
    return letters.filter(existsSync).map((path) => ({ name: path, path }));
  }
  const user = userInfo().username;
  const folders = [`/media/${user}`, `/run/media/${user}`, "/mnt"];
  return [{ name: "Máy tính", path: "/" }, ...folders.flatMap(inside)];
}

/** Returns the folders for the dialog's side bar, without duplicates. */
export function places(): Place[] {
  const home = { name: "Thư mục nhà", path: homedir() };
  const own = USER_FOLDERS.map(([name, kind]) => ({ name, path: userFolder(kind) }));
  const all = [home, ...own, ...drives()];
  // `userFolder` returns the home folder when it finds no other. Without "Videos", that entry has
  // the path of `home`, and only the first of the two stays.
  return all.filter(({ path }, i) => all.findIndex((other) => other.path === path) === i);
}

export function recentPlaces(folders: readonly string[]): Place[] {
  const known = new Set(places().map(({ path }) => path));
  const left = [...new Set(folders.map((folder) => resolve(folder)))];
  // Filtering comes before the cut to six, so deleted folders don't take up places.
  const there = left.filter((path) => !known.has(path) && existsSync(path));
  return there.slice(0, MAX_RECENT_FOLDERS).map((path) => ({ name: basename(path) || path, path }));
}
