import { App } from "../../core/app";

/** A copy of the open project, to be restored after a crash. `at`: time of the copy, in milliseconds since 1970. */
export interface RecoverySnapshot {
  at: number;
  name: string;
  size: number;
  blob: Blob;
  version: string;
}

export type RecoveryAnswer = "restore" | "discard" | "dismiss";

export interface RecoveryCheck {
  action: "none" | "has" | RecoveryAnswer;
  ok?: boolean;
  rec?: RecoverySnapshot;
}

export interface AutoSaveApi {
  /** Milliseconds between two recovery copies. */
  interval: number;
  /**
   * Writes a recovery copy of the open project if there are unsaved changes, or always with `force`. Does nothing
   * while another copy is being written.
   */
  write(force?: boolean): Promise<boolean>;
  clear(): Promise<boolean>;
  get(): Promise<RecoverySnapshot | null>;
  restore(copy: RecoverySnapshot | null): Promise<boolean>;
  prompt(copy: RecoverySnapshot): Promise<RecoveryAnswer>;
  /** Offers to restore the recovery copy. With `silent`, only returns whether there is one. */
  checkRecovery(options?: { silent?: boolean }): Promise<RecoveryCheck>;
}

declare module "../../core/app" {
  interface Namespaces {
    AutoSave: AutoSaveApi;
  }
}

export const AutoSave = {} as AutoSaveApi;
App.AutoSave = AutoSave;
