import { App } from "../../core/app";

/** The open project as it was before a crash. */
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
  /** Milliseconds between two copies. */
  interval: number;
  /** Without `force` only when there are unsaved changes. One write runs at a time; others are left out. */
  write(force?: boolean): Promise<boolean>;
  clear(): Promise<boolean>;
  get(): Promise<RecoverySnapshot | null>;
  restore(copy: RecoverySnapshot | null): Promise<boolean>;
  prompt(copy: RecoverySnapshot): Promise<RecoveryAnswer>;
  /** `silent`: only tells whether there is a copy. */
  checkRecovery(options?: { silent?: boolean }): Promise<RecoveryCheck>;
}

declare module "../../core/app" {
  interface Namespaces {
    AutoSave: AutoSaveApi;
  }
}

export const AutoSave = {} as AutoSaveApi;
App.AutoSave = AutoSave;
