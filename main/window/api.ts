import type { Readable } from "node:stream";
import type { DialogFilter } from "../bridge-types";

/**
 * Everything that the host needs from the browser and the operating system. The code outside this folder controls the
 * program's windows only through this interface, so the browser could be replaced by another kind of window.
 */
export interface Desktop {
  /** Opens the editor's page in the window. */
  open(page: PageHandlers): Promise<void>;
  /** Opens another window in full screen, on the display that contains `place`. */
  openScreen(kind: Exclude<WindowKind, "editor">, place: WindowPlace): Promise<HostWindow>;
  /** Lets the editor's page open a small window of its own, and moves that window to `place`. */
  openSmall(place: WindowPlace): Promise<void>;
  /** Asks for a path to save to. Null means that the user cancelled. */
  chooseSavePath(window: HostWindow, choice: PathChoice): Promise<string | null>;
  chooseFolder(window: HostWindow, choice: PathChoice): Promise<string | null>;
  chooseFiles(window: HostWindow, choice: PathChoice, multiple: boolean): Promise<string[]>;
  /** Opens a web address in the user's default browser. */
  openLink(url: string): Promise<void>;
  /** Returns a one-time address to which the page sends bytes. `take` receives the bytes as a stream. */
  expectBytes(take: (bytes: Readable) => Promise<void>): Promise<string>;
  about(): Promise<{ engine: string; gpu: Record<string, string> }>;
  /**
   * Ends the program when the system asks for it, for example at shutdown. The page saves its work, then the window
   * closes without a question.
   */
  leave(): Promise<void>;
  /** Resolves when the user has closed the window. */
  closing: Promise<void>;
  /** Resolves when the browser's process has ended. */
  closed: Promise<void>;
}

export interface PathChoice {
  /** Absolute path at which the dialog opens: a file path when saving, otherwise a folder. */
  start: string;
  filters: DialogFilter[];
  /** Recently used folders, most recent first. */
  recent?: string[];
  /** Ends the dialog when it is aborted, as if the user had cancelled. */
  ended?: AbortSignal;
}

/**
 * The kinds of windows, each with a page of its own: the editor, and the overlay for selecting a region to capture.
 */
export type WindowKind = "editor" | "region";

/** Position and size of a window in CSS pixels, measured from the top left corner of the primary display. */
export interface WindowPlace {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface HostWindow {
  readonly kind: WindowKind;
  /** Hides the window; its page keeps running. Returns false if the window was hidden already. */
  hide(): Promise<boolean>;
  /**
   * Shows the hidden window again in its former state, for example maximised. Returns false if the window was not
   * hidden.
   */
  restore(): Promise<boolean>;
  readonly hidden: boolean;
  close(): Promise<void>;
  /** Resolves when the window has been closed, by the user or by the program. */
  readonly closed: Promise<void>;
  /** Sends an event to the page. The event is lost if the page has no listener for it. */
  send(event: string, payload: unknown): void;
  /** Restores a minimised window and brings it to the front. A hidden window stays hidden. */
  focus(): Promise<void>;
  reload(): Promise<void>;
  toggleFullscreen(): Promise<void>;
  toggleDevtools(): Promise<void>;
}

/**
 * A file on disk that the host sends to the page. When the page calls the host and the answer is a `DiskFile`, the
 * page receives a `File` that reads from this path.
 */
export class DiskFile {
  constructor(readonly path: string) {}
}

/**
 * Several files on disk that the host sends to the page. The page receives an object with the same keys as `paths`,
 * and a `File` for each path.
 */
export class DiskFiles {
  constructor(readonly paths: Record<string, string>) {}
}

export interface Question {
  title: string;
  message: string;
  detail: string;
  /** Without this label, the question has only one button. */
  yes?: string;
  /** Label of the button that has the focus. Closing the question without an answer counts as this button. */
  no: string;
}

export interface PageHandlers {
  /** The question that the user is asked when the page wants to close with unsaved changes. */
  leaveQuestion: Question;
  /** Handles a call of a page. If the function throws, the page's promise rejects with the error. */
  call(window: HostWindow, channel: string, args: unknown[]): unknown;
  /** Called when a window has loaded a new page. Unfinished work of the old page can be discarded. */
  loaded(window: HostWindow): void;
}
