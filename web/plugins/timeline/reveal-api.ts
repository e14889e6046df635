import { App } from "../../core/app";
import type { KeySpec } from "../../core/defs";

/** "set": the chosen properties; "keyed": those with keyframes or an expression; "modified": those that were changed. */
export type RevealMode = "set" | "keyed" | "modified";

export interface RevealApi {
  /** The properties that have a key of their own. */
  DEFS: readonly { prop: string; name: string; key: KeySpec }[];
  /** Shows only this property of the selected clips; `add` takes it in among the shown ones or out of them. */
  prop(prop: string, add: boolean): void;
  /** Shows what the mode stands for; a clip that shows it already folds. */
  mode(mode: RevealMode): void;
  /** The selected clips show all their properties again. */
  clear(): void;
}

declare module "../../core/app" {
  interface Namespaces {
    Reveal: RevealApi;
  }
}

export const Reveal = {} as RevealApi;
App.Reveal = Reveal;
