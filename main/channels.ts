import { mkdir, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import type {
  LibraryChange,
  OpenDialogOptions,
  PartOfFiles,
  SaveDialogOptions,
  WriteFileOptions,
} from "./bridge-types";
import { captureChannels } from "./capture";
import { freePath } from "./file-name";
import type { Library } from "./library";
import { openDialog } from "./open-dialog";
import { openExternal } from "./open-external";
import type { Channel, HostParts } from "./parts";
import { saveDialog } from "./save-dialog";
import { type Desktop, DiskFile, DiskFiles, type WindowKind } from "./window/api";
import { userFolder } from "./window/folders";

const done = (work: Promise<void>) => work.then(() => true as const);

/** Returns the host functions that a page may call, by the kind of its window. */
export function channels(parts: HostParts): Record<WindowKind, Record<string, Channel>> {
  const capture = captureChannels(parts.desktop);
  return { editor: { ...editorChannels(parts), ...capture.editor }, region: capture.region };
}

function libraryChannels(name: string, library: Library, desktop: Desktop): Record<string, Channel> {
  return {
    [name]: () => library.list(),
    [`${name}-damaged`]: () => library.damaged(),
    [`${name}-note`]: (_window, id: string) => library.note(id),
    [`${name}-files`]: async (_window, id: string, names: string[]) =>
      new DiskFiles(await library.paths(id, names)),
    [`${name}-write`]: (_window, id: string, change: LibraryChange) =>
      desktop.expectBytes((bytes) => library.write(id, change, bytes)),
    [`${name}-write-part`]: (_window, id: string, part: PartOfFiles) =>
      desktop.expectBytes((bytes) => library.writePart(id, part, bytes)),
    [`${name}-give-up-parts`]: () => done(library.giveUpParts()),
    [`${name}-remove`]: (_window, id: string) => done(library.remove(id)),
    [`${name}-room`]: () => library.room(),
  };
}

function editorChannels(parts: HostParts): Record<string, Channel> {
  const { desktop, settings, paths, pending, library, characters, values, kept, writer, about } = parts;
  return {
    "svl:save-dialog": (window, options: SaveDialogOptions) => saveDialog(parts, window, options),
    "svl:open-dialog": (window, options: OpenDialogOptions) => openDialog(parts, window, options),
    "svl:get-settings": () => settings.all(),
    "svl:set-setting": (_window, key: string, value: unknown) => settings.set(String(key), value),
    "svl:write-file": (_window, path: string, options: WriteFileOptions = {}) => {
      const target = paths.checkWritable(path);
      return desktop.expectBytes((bytes) => writer.write(target, bytes, options));
    },
    "svl:make-folder": async (_window, path: string) => {
      const folder = paths.checkWritable(path);
      await mkdir(folder, { recursive: true });
      paths.add(folder);
      return true;
    },
    "svl:download": (_window, name: string) => {
      const path = freePath(
        join(userFolder("Downloads"), basename(String(name).replaceAll("\\", "/")) || "tep"),
      );
      paths.add(path);
      return path;
    },
    "svl:read-file": async (_window, path: string) => {
      const file = paths.check(path);
      if (!(await stat(file)).isFile())
        throw new DOMException(`${file}: không phải tệp`, "TypeMismatchError");
      return new DiskFile(file);
    },
    ...libraryChannels("svl:library", library, desktop),
    ...libraryChannels("svl:characters", characters, desktop),
    ...libraryChannels("svl:values", values, desktop),
    "svl:kept": () => kept.list(),
    "svl:read-kept": (_window, id: string) => new DiskFile(kept.path(id)),
    "svl:forget-kept": (_window, id: string) => {
      kept.forget(id);
      return true;
    },
    "svl:pending": (window) => pending.takeWaiting(window),
    "svl:devtools": (window) => done(window.toggleDevtools()),
    "svl:reload": (window) => done(window.reload()),
    "svl:fullscreen": (window) => done(window.toggleFullscreen()),
    "svl:open-external": (_window, address?: string) => openExternal(desktop, address),
    "svl:info": async () => ({ ...about, host: `Node.js ${process.version}`, ...(await desktop.about()) }),
  };
}
