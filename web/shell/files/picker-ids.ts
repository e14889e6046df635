import type { FilePickerApi } from "./api";

const IDS: FilePickerApi["IDS"] = {
  import: "kivrel-import",
  export: "kivrel-export",
  project: "kivrel-project",
};

/**
 * Matches the ids of file dialogs that open in the folder last used for projects. The dialogs for effect and motion
 * packs are among them, because their ids begin with "file-import-svl" too.
 */
const PROJECT_DIALOG = /file-open|project|file-import-svl|file-import-kivrel/;
const EXPORTABLE_FILE = /export|save|vqlib|kivlib|svlmotion|kivmotion|svlfx|kivfx|png|mp4|webm/;
const EXPORT_DIALOG = /export|save|pack/;
const IMPORT_DIALOG = /file-import|file-lib|file-relink|file-switch|psd|brush/;

/** Maps a dialog's id to one of the three shared ids, so that dialogs for similar files open in the same folder. */
function mapId(id = "", kind = "import"): string {
  if (kind === "save" || kind === "export") return IDS.export;
  if (PROJECT_DIALOG.test(id)) return IDS.project;
  if (EXPORTABLE_FILE.test(id) && EXPORT_DIALOG.test(id)) return IDS.export;
  if (IMPORT_DIALOG.test(id)) return IDS.import;
  return kind === "project" ? IDS.project : IDS.import;
}

export const ids = { IDS, mapId } satisfies Partial<FilePickerApi>;
