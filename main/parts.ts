import type { HostInfo } from "./bridge-types";
import type { KeptProjects } from "./kept-projects";
import type { Library } from "./library";
import type { KnownPaths } from "./paths";
import type { PendingFiles } from "./pending";
import type { Settings } from "./settings";
import type { Desktop, HostWindow } from "./window/api";
import type { Writer } from "./writer";

/** The parts of the running host, which the channel functions use. */
export interface HostParts {
  desktop: Desktop;
  settings: Settings;
  paths: KnownPaths;
  pending: PendingFiles;
  /** The user's projects. */
  library: Library;
  characters: Library;
  /** Copies of the values that the page keeps in `localStorage`, which browsers write to disk too late. */
  values: Library;
  /** Backup copies of projects from earlier versions of the program. */
  kept: KeptProjects;
  writer: Writer;
  about: Pick<HostInfo, "name" | "version" | "userData">;
}

/** Handles a call of a page. `window` is the window of the calling page. */
export type Channel = (window: HostWindow, ...args: never[]) => unknown;
