/** Messages between the host and its own file dialog, which is drawn in the page. The file holds types only. */
import type { DialogFilter } from "../../bridge-types";

/** "save" asks for one file, which may be new. "open-many" allows choosing several existing files. */
export type DialogKind = "save" | "open" | "open-many" | "folder";

export interface Place {
  name: string;
  path: string;
}

export interface Entry {
  name: string;
  folder: boolean;
  size: number;
  /** Time of the last change, in milliseconds since 1970. */
  time: number;
}

/** The content of the folder that the dialog shows. */
export interface FolderView {
  path: string;
  /** The folder's parents, outermost first, followed by the folder itself. */
  trail: Place[];
  entries: Entry[];
}

export interface Opening {
  kind: DialogKind;
  /** The file name that the dialog suggests. */
  name: string;
  filters: DialogFilter[];
  places: Place[];
  recent: Place[];
  view: FolderView;
}

/**
 * What the user does in the dialog: `look` opens a folder, `make` creates one, `take` chooses files. Null means that
 * the user cancelled.
 */
export type Step =
  | { look: string }
  | { make: string; inside: string }
  /** `sure` is true when the user has agreed to replace an existing file. */
  | { take: string[]; inside: string; sure?: boolean }
  | null;

/**
 * What the dialog shows next. `select` is the name of the entry to select. `replace` is the name of an existing file:
 * the dialog asks whether to replace it. `chosen` ends the dialog.
 */
export type Reply =
  { view: FolderView; select?: string } | { replace: string } | { problem: string } | { chosen: string[] };

/**
 * The functions of the dialog's script that the host calls. They exist in an isolated script context, so the page
 * can't call them.
 */
export interface FileDialog {
  open(opening: Opening): Promise<Step>;
  next(reply: Reply): Promise<Step>;
  close(): void;
}
