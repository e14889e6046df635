import { App } from "../../core/app";
import type { CharLibApi } from "../characters/library-api";
import type { CacheInfo } from "./offline/messages";

/**
 * An automatic copy of the open project in the browser's database. Copies are made only in touch mode and in the
 * installed app, and only if the project library is switched off.
 */
export interface TabletAutosave {
  blob: Blob;
  name: string;
  time: number;
  /** Version of the app that made the copy. */
  ver: string;
  /** Number of layers in the project. */
  layers: number;
}

export interface BackupRecord {
  /** Id of the backup, assigned by the database. */
  id?: number;
  time: number;
  ver: string;
  reason: string;
  /** The project's file; null if the project was empty or could not be packed. */
  project: Blob | null;
  projectName: string;
  /** Id of the stored project that has the films which this backup leaves out. */
  filmsIn?: string;
  /**
   * Sizes in bytes of the films that this backup leaves out, by their keys in the project library. Missing in backups
   * of earlier versions, which may also leave films out.
   */
  films?: Record<string, number>;
  library: ReturnType<CharLibApi["list"]>;
}

declare module "../../projects/store/migrate" {
  interface PwaStore {
    put(key: string, value: unknown): Promise<unknown>;
    del(key: string): Promise<unknown>;
  }

  interface PwaApi {
    ver: string;
    /** The registration of the service worker; null if there is none, or until the page has registered it. */
    reg: ServiceWorkerRegistration | null;
    /** Time of the last automatic copy of the project; 0 if none has been made yet. */
    lastAuto: number;
    /** Seconds before a new version of the app is loaded automatically. */
    AUTO_UPDATE_S: number;
    /**
     * A new version of the app is loaded automatically while the user takes a break. This is how many seconds the break
     * must last before the countdown begins.
     */
    IDLE_S: number;
    /**
     * Seconds that the break must last while steps can be undone or redone. A reload forgets these steps, and users who
     * come back from a break may still need them.
     */
    IDLE_WITH_UNDO_S: number;
    /** Whether the page runs as an installed app. */
    standalone(): boolean;
    autosaveNow(key?: string): Promise<boolean>;
    restoreAutosave(key?: string): Promise<boolean>;
    /**
     * Makes a backup of the open project and of the character library. With `withStoredFilms` false, leaves out large
     * films that the project library has stored.
     */
    backupAll(reason?: string, options?: { withStoredFilms?: boolean }): Promise<BackupRecord>;
    /** Returns the backups, the newest first. */
    listBackups(): Promise<BackupRecord[]>;
    restoreBackup(id: number, what?: "project" | "library" | "all"): Promise<boolean>;
    /** Opens the system's share dialog. Rejects if there is none or the user closes it. */
    share(blob: Blob, name: string): Promise<true>;
    /** Returns a valid file name for what the user has typed. */
    fileName(base: string, ext: string): string;
    /** Installs the new version of the app that the browser has downloaded, and reloads the page. */
    applyUpdate(waiting?: ServiceWorker | null): Promise<void>;
    /** Asks the service worker about its versions. Resolves with null if no service worker answers. */
    swInfo(): Promise<CacheInfo | null>;
    /** Goes back to the previous version of the app, which is then used until `unpin` is called. */
    rollback(): Promise<void>;
    /** Ends the use of an older version after `rollback`: reloads the page with the newest version of the app. */
    unpin(): Promise<void>;
    /** Looks for a new version of the app. Resolves with false if the check failed, for example without a network. */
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
