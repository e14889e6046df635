import { App } from "../../core/app";
import "../../ui/touch";

declare module "../../ui/touch" {
  interface TouchApi {
    /** Something is selected that the Delete key would remove now. */
    canDelete?(): boolean;
    /** Does what the Delete key would do now. */
    deleteSelected?(): void;
    /** All keyframes that the timeline shows; all layers when it shows none. */
    selectAllKeys?(): void;
    /** Shows what an element is for, beside it. */
    showTip?(element: Element): void;
    settingsDialog?(): void;
  }
}

/** Selecting without a keyboard. */
export interface TouchSelectApi {
  /** Shows the buttons beside the selected keyframes, or hides them. */
  updateKeyBar(): void;
}

declare module "../../core/app" {
  interface Namespaces {
    TouchSelect?: TouchSelectApi;
  }
}

export const TouchSelect = {} as TouchSelectApi;
App.TouchSelect = TouchSelect;
