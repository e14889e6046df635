import { App } from "../../core/app";
import type { KeySpec } from "../../core/defs";

/**
 * Which properties the timeline shows: "set" for chosen ones, "keyed" for those with keyframes or an expression,
 * "modified" for those that were changed.
 */
export type RevealMode = "set" | "keyed" | "modified";

export interface RevealApi {
  /** The properties that have a shortcut. */
  DEFS: readonly { prop: string; name: string; key: KeySpec }[];
  /**
   * Shows only this property of the selected clips. With `add`, the other visible properties stay, and this one is
   * shown or hidden.
   */
  prop(prop: string, add: boolean): void;
  /**
   * Shows only some properties of the selected clips in the timeline. `mode` chooses these properties, for example
   * those with keyframes. If a clip already shows only these properties, hides them too.
   */
  mode(mode: RevealMode): void;
  /** Shows all properties of the selected clips again. */
  clear(): void;
}

declare module "../../core/app" {
  interface Namespaces {
    Reveal: RevealApi;
  }
}

export const Reveal = {} as RevealApi;
App.Reveal = Reveal;
