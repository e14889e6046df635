import { vi } from "vitest";
import "../../ui";
import "../../model";
import "../../engine";
import "../../shell";
import "../../layers";
import clipUrl from "../../../tests/media/clip.mp4?url";
import pictureUrl from "../../../tests/media/picture.png?url";
import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import { Viewer } from "../../panels/viewer/api";
import { SaveTarget } from "../../shell/files/api";
import "./index";

const still = { toolActive: () => false, drawOverlay() {}, resetViews() {}, exportViews() {} };
Object.assign(Viewer, { ...still, dispComp: () => App.project.comp });

export const toast = vi.fn();
App.UI.toast = toast;
/** Returns all messages that were shown since the last call. */
export const said = () => toast.mock.calls.splice(0).map(([text]) => text as string);

/** A folder with real files on disk. Like the user's own files, they can change, disappear or become unreadable. */
export const folder = await navigator.storage
  .getDirectory()
  // Other test files run at the same time, so each needs a folder of its own.
  .then((root) => root.getDirectoryHandle(crypto.randomUUID(), { create: true }));

export async function onDisk(name: string, content: BlobPart): Promise<File> {
  const handle = await folder.getFileHandle(name, { create: true });
  const writer = await handle.createWritable();
  await writer.write(content);
  await writer.close();
  return handle.getFile();
}

export async function files(): Promise<string[]> {
  const names: string[] = [];
  for await (const [name] of folder as unknown as AsyncIterable<[string, unknown]>) names.push(name);
  return names.sort();
}

export const textOf = async (name: string) => (await (await folder.getFileHandle(name)).getFile()).text();

/** Fake of the browser's save dialog. Call `choose` to set the file that it returns. */
export const picker = vi.fn<(options?: unknown) => Promise<FileSystemFileHandle>>();
window.showSaveFilePicker = picker;
SaveTarget.enabled = () => true;

export function choose(name: string): void {
  picker.mockImplementation(() => folder.getFileHandle(name, { create: true }));
}

export const clipFile = async () => (await fetch(clipUrl)).blob();
export const pictureFile = async () => (await fetch(pictureUrl)).blob();

export async function addMedium(file: File): Promise<MediaItem> {
  return (await App.Media.importFiles([file]))[0] as MediaItem;
}

export function paint(layer: Layer, x: number, color = "#f00"): void {
  const ctx = layer.rt.canvas!.getContext("2d")!;
  ctx.fillStyle = color;
  ctx.fillRect(x, 0, 1, 1);
  App.emit("layer:pixels", { id: layer.id });
}

export const painted = (layer: Layer, x: number) =>
  [...layer.rt.canvas!.getContext("2d")!.getImageData(x, 0, 1, 1).data].join();

export async function fresh(): Promise<void> {
  for (const name of await files()) await folder.removeEntry(name);
  App.Project.newProject();
  App.Project.setComp({ width: 8, height: 4 });
  App.markDirty(false);
  picker.mockReset();
  toast.mockClear();
}
