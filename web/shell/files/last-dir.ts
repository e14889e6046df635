import { Database } from "../../core/database";
import { extensionOf } from "../../core/formats";
import { isCancel, pickersAllowed } from "./allowed";
import { LastDir, type LastDirApi, type PickerOptions } from "./api";

const STORE_NAME = "h";
const database = new Database("svl-lastdir", 1, (db) => db.createObjectStore(STORE_NAME));
const handles = new Map<string, FileSystemHandle>();
let loading: Promise<void> | undefined;

async function read(): Promise<void> {
  let kinds: IDBRequest<IDBValidKey[]> | undefined;
  const stored = await database.run<FileSystemHandle[]>(STORE_NAME, "readonly", (store) => {
    kinds = store.getAllKeys();
    return store.getAll();
  });
  for (const [index, kind] of (kinds?.result ?? []).entries()) {
    // Folders that the user chose while the database was being read are newer than the stored ones.
    if (!handles.has(String(kind))) handles.set(String(kind), stored[index]);
  }
}

const members: LastDirApi = {
  load() {
    loading ??= read().catch(() => {});
    return loading;
  },

  get: (kind) => handles.get(kind) ?? null,

  set(kind, handle) {
    if (!kind || typeof handle?.kind !== "string") return;
    handles.set(kind, handle);
    database.run(STORE_NAME, "readwrite", (store) => store.put(handle, kind)).catch(() => {});
  },

  opts(kind, options, fallbackKind = "") {
    options.id ??= `svl-${kind.replace(/[^\w-]/g, "-")}`.slice(0, 32);
    const start = LastDir.get(kind) ?? LastDir.get(fallbackKind);
    if (start) options.startIn = start;
    return options;
  },

  async call(picker, options) {
    try {
      return await picker(options);
    } catch (error) {
      if (isCancel(error) || typeof (options.startIn ?? "") === "string") throw error;
      // The remembered folder may have been deleted, or its drive removed.
      delete options.startIn;
      return picker(options);
    }
  },

  usable: () => typeof window.showOpenFilePicker === "function" && pickersAllowed(),
};

/**
 * If the last saved file has a name without an ending, lets a dialog for opening files show files of all types.
 * Otherwise the browser's dialog would hide this file.
 */
export function showWithoutEnding(options: PickerOptions): void {
  const lastFiles = ["project", "export"].map(LastDir.get);
  if (lastFiles.some((one) => one?.kind === "file" && !extensionOf(one.name))) delete options.types;
}

Object.assign(LastDir, members);
void LastDir.load();
