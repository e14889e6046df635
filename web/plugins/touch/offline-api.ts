import { App } from "../../core/app";
import type { CharLibApi } from "../characters/library-api";
import type { CacheInfo } from "./offline/messages";

/** The open project as the page keeps it where there is no project library. */
export interface TabletAutosave {
  blob: Blob;
  name: string;
  time: number;
  ver: string;
  layers: number;
}

export interface BackupRecord {
  /** Given by the store. */
  id?: number;
  time: number;
  ver: string;
  reason: string;
  /** Null when the project was empty or could not be packed. */
  project: Blob | null;
  projectName: string;
  library: ReturnType<CharLibApi["list"]>;
}

declare module "../../projects/store/migrate" {
  interface PwaStore {
    put(key: string, value: unknown): Promise<unknown>;
    del(key: string): Promise<unknown>;
  }

  interface PwaApi {
    ver: string;
    /** The service worker's registration; null until it stands, and where there is none. */
    reg: ServiceWorkerRegistration | null;
    /** When the project was last kept; 0 at first. */
    lastAuto: number;
    /** Seconds before a new version is loaded by itself. */
    AUTO_UPDATE_S: number;
    /** The page runs as an installed app. */
    standalone(): boolean;
    autosaveNow(key?: string): Promise<boolean>;
    restoreAutosave(key?: string): Promise<boolean>;
    backupAll(reason?: string): Promise<BackupRecord>;
    /** The newest one first. */
    listBackups(): Promise<BackupRecord[]>;
    restoreBackup(id: number, what?: "project" | "library" | "all"): Promise<boolean>;
    /** By the system's share sheet; rejected when there is none, or the user closes it. */
    share(blob: Blob, name: string): Promise<true>;
    /** The name that a file gets for what the user has typed. */
    fileName(base: string, ext: string): string;
    applyUpdate(waiting?: ServiceWorker | null): Promise<void>;
    /** Null when no service worker answers. */
    swInfo(): Promise<CacheInfo | null>;
    rollback(): Promise<void>;
    unpin(): Promise<void>;
    /** False when nobody could be asked, as without a network. */
    checkUpdate(): Promise<boolean>;
    dialog(): void;
  }
}

declare module "../../core/events" {
  interface Events {
    "autosave:done": TabletAutosave;
    "ipad:download": { name: string; size: number };
    "ipad:saved": { name: string };
    "pwa:update": Record<string, never>;
  }
}

export const PWA = {} as NonNullable<typeof App.PWA>;
App.PWA = PWA;
