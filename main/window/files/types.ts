/** What the host and its own file dialog, which is drawn in the page, tell each other. Types only. */
import type { DialogFilter } from "../../bridge-types";

/** "save" asks for one file that may be new, "folder" for a folder. */
export type DialogKind = "save" | "open" | "open-many" | "folder";

export interface Place {
  name: string;
  path: string;
}

export interface Entry {
  name: string;
  folder: boolean;
  size: number;
  /** Of the last change, in milliseconds. */
  time: number;
}

/** A folder on show. */
export interface FolderView {
  path: string;
  /** The folders that it lies in, from the outermost to itself. */
  trail: Place[];
  entries: Entry[];
}

export interface Opening {
  kind: DialogKind;
  /** The file name to begin with. */
  name: string;
  filters: DialogFilter[];
  places: Place[];
  recent: Place[];
  view: FolderView;
}

/** What the user wants next; null gives up. */
export type Step =
  | { look: string }
  | { make: string; inside: string }
  /** `sure`: an existing file may be replaced. */
  | { take: string[]; inside: string; sure?: boolean }
  | null;

/** `select`: the entry to stand on. `replace`: the name of the file that would be lost. */
export type Reply =
  { view: FolderView; select?: string } | { replace: string } | { problem: string } | { chosen: string[] };

/** What the host calls in the dialog's own script context, which the page cannot reach. */
export interface FileDialog {
  open(opening: Opening): Promise<Step>;
  next(reply: Reply): Promise<Step>;
  close(): void;
}
