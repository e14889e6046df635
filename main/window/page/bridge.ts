/*
 * Builds the frozen object through which the page reaches the host. Simple requests pass their
 * arguments to `call` under a channel name. Bytes for the host take two steps: `call` returns an
 * address, and `send` then posts the bytes to it. Files from the host come back as the result of
 * `call`.
 */
import type { HostLibrary, SvlNative, WriteFileOptions } from "../../bridge-types";
import { captureBridge } from "./capture";
import { onLeave } from "./leave";
import { call, listen } from "./link";

/** Sends bytes to a one-time address that the host has created for them. */
async function send(address: string, bytes: Blob | BufferSource): Promise<true> {
  const response = await fetch(address, { method: "POST", body: bytes as Blob | Uint8Array<ArrayBuffer> });
  if (response.ok) return true;
  // A failure should come as JSON with a name and a message. If the body can't be parsed, the
  // status text has to do.
  const error = await response.json().catch(() => ({ name: "Error", message: response.statusText }));
  throw new DOMException(error.message, error.name);
}

const writeFile = async (path: string, bytes: Blob | BufferSource, options: WriteFileOptions = {}) =>
  send(await call<string>("svl:write-file", path, options), bytes);

async function download(name: string, bytes: Blob): Promise<string> {
  const path = await call<string>("svl:download", name);
  await writeFile(path, bytes, { last: true });
  // The name comes from the host's path, not from the `name` argument. Splitting at both
  // separators makes `clip.mp4` of `C:\x\clip.mp4` as well as of `/x/clip.mp4`.
  return path.split(/[\\/]/).at(-1)!;
}

const fileAt = (path: string) => call<File>("svl:read-file", path);

const libraryAt = (channel: string): HostLibrary => ({
  list: () => call(channel),
  damaged: () => call(`${channel}-damaged`),
  note: (id) => call(`${channel}-note`, id),
  files: (id, names) => call(`${channel}-files`, id, names),
  write: async (id, change, files) => {
    // All files travel in one body without separators, so only the sizes tell where each one ends:
    // with sizes 3 and 5, the last 5 of the 8 bytes are the second file. The sizes and the joined
    // bytes must therefore keep the same order, that of the map.
    const sizes = [...files].map(([name, { size }]) => ({ name, size }));
    const address = await call<string>(`${channel}-write`, id, { ...change, files: sizes });
    return send(address, new Blob([...files.values()]));
  },
  writePart: async (id, part, bytes) => send(await call<string>(`${channel}-write-part`, id, part), bytes),
  giveUpParts: () => call(`${channel}-give-up-parts`),
  remove: (id) => call(`${channel}-remove`, id),
  room: () => call(`${channel}-room`),
});

/** Creates the global `svlNative`. `absent` lists the members that this machine can't serve. */
export function makeBridge(absent: readonly (keyof SvlNative)[]): SvlNative {
  const bridge: SvlNative = {
    ...captureBridge,
    isDesktopHost: true,
    saveDialog: (options) => call("svl:save-dialog", options ?? {}),
    openDialog: (options) => call("svl:open-dialog", options ?? {}),
    writeFile,
    makeFolder: (path) => call("svl:make-folder", path),
    download,
    // Reads the whole file into memory, whereas `fileAt` returns the `File` without reading its
    // content here.
    readFile: async (path) => new Uint8Array(await (await fileAt(path)).arrayBuffer()),
    fileAt,
    library: libraryAt("svl:library"),
    characters: libraryAt("svl:characters"),
    values: libraryAt("svl:values"),
    kept: {
      list: () => call("svl:kept"),
      read: (id) => call<File>("svl:read-kept", id),
      forget: (id) => call("svl:forget-kept", id),
    },
    pendingFiles: () => call("svl:pending"),
    onOpenFile: (callback) => listen("svl:open-file", callback),
    onLeave,
    getSettings: () => call("svl:get-settings"),
    setSetting: (key, value) => call("svl:set-setting", key, value),
    info: () => call("svl:info"),
    openExternal: (url) => call("svl:open-external", url),
    devtools: () => call("svl:devtools"),
    reload: () => call("svl:reload"),
    fullscreen: () => call("svl:fullscreen"),
  };
  // This has to happen before freezing, since properties of a frozen object can't be deleted.
  for (const member of absent) delete (bridge as Partial<SvlNative>)[member];
  return Object.freeze(bridge);
}
