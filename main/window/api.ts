import type { Readable } from "node:stream";
import type { DialogFilter } from "../bridge-types";

/**
 * Everything the host asks of the browser and the operating system. The rest of `main` knows neither, so that
 * another kind of window can take this one's place.
 */
export interface Desktop {
  /** Opens the editor in its window. */
  open(page: PageHandlers): Promise<void>;
  /** Opens another window beside the editor's, which fills the screen on which the place lies. */
  openScreen(kind: Exclude<WindowKind, "editor">, place: WindowPlace): Promise<HostWindow>;
  /** The editor's page opens a small window of its own, which is put there. */
  openSmall(place: WindowPlace): Promise<void>;
  /** Null when the user gives up, as with the others an empty list. */
  chooseSavePath(window: HostWindow, choice: PathChoice): Promise<string | null>;
  chooseFolder(window: HostWindow, choice: PathChoice): Promise<string | null>;
  chooseFiles(window: HostWindow, choice: PathChoice, multiple: boolean): Promise<string[]>;
  /** Opens a web address in the user's own browser. */
  openLink(url: string): Promise<void>;
  /** A one-time address to which the page sends bytes; `take` gets them as they come. */
  expectBytes(take: (bytes: Readable) => Promise<void>): Promise<string>;
  about(): Promise<{ engine: string; gpu: Record<string, string> }>;
  /** The system ends the program: the page stores its work, then the window closes without a question. */
  leave(): Promise<void>;
  /** The user has closed the window. */
  closing: Promise<void>;
  /** Nothing of the browser is left. */
  closed: Promise<void>;
}

export interface PathChoice {
  /** Absolute path where the dialog starts: a file for saving, else a folder. */
  start: string;
  filters: DialogFilter[];
  /** Folders used lately, the last one first. */
  recent?: string[];
}

/** What windows are for; each kind has a page of its own. */
export type WindowKind = "editor" | "region";

/** In pixels of the page, from the corner of the first screen. */
export interface WindowPlace {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface HostWindow {
  readonly kind: WindowKind;
  /** Takes the window out of sight; its page runs on. False when it is hidden already. */
  hide(): Promise<boolean>;
  /** Brings it back as it was, maximised or full screen. False when it was not hidden. */
  restore(): Promise<boolean>;
  readonly hidden: boolean;
  close(): Promise<void>;
  /** Resolves once the window is gone, whoever closed it. */
  readonly closed: Promise<void>;
  /** An event for the page; lost while no page listens. */
  send(event: string, payload: unknown): void;
  /** Restores the window if it is minimised and brings it to the front; a hidden one stays hidden. */
  focus(): Promise<void>;
  reload(): Promise<void>;
  toggleFullscreen(): Promise<void>;
  toggleDevtools(): Promise<void>;
}

/** A reply that reaches the page as a file object reading from the disk. */
export class DiskFile {
  constructor(readonly path: string) {}
}

/** Several of them at once, by the names that the page knows. */
export class DiskFiles {
  constructor(readonly paths: Record<string, string>) {}
}

export interface Question {
  title: string;
  message: string;
  detail: string;
  yes: string;
  /** The default, and the answer when the question is dismissed. */
  no: string;
}

export interface PageHandlers {
  /** Asked when the page holds back its unloading. */
  leaveQuestion: Question;
  /** Answers a call of a page; a failure reaches the caller. */
  call(window: HostWindow, channel: string, args: unknown[]): unknown;
  /** A window has begun with a new page: what the former one had under way is void. */
  loaded(window: HostWindow): void;
}
