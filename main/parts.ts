import type { HostInfo } from "./bridge-types";
import type { KeptProjects } from "./kept-projects";
import type { Library } from "./library";
import type { KnownPaths } from "./paths";
import type { PendingFiles } from "./pending";
import type { Settings } from "./settings";
import type { Desktop, HostWindow } from "./window/api";
import type { Writer } from "./writer";

/** What the host consists of while it runs; each channel takes what it needs. */
export interface HostParts {
  desktop: Desktop;
  settings: Settings;
  paths: KnownPaths;
  pending: PendingFiles;
  /** Projects, and what they share. */
  library: Library;
  characters: Library;
  /** Single values of the page's. */
  values: Library;
  kept: KeptProjects;
  writer: Writer;
  about: Pick<HostInfo, "name" | "version" | "userData">;
}

/** Answers a call of a page; the window is the one whose page has sent it. */
export type Channel = (window: HostWindow, ...args: never[]) => unknown;
