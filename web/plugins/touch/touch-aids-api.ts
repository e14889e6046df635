import { App } from "../../core/app";
import "../../ui/touch";

declare module "../../ui/touch" {
  interface TouchApi {
    /** Whether the Delete key would delete something now. */
    canDelete?(): boolean;
    /** Runs the command of the Delete key. */
    deleteSelected?(): void;
    /** Selects all visible keyframes of the timeline, or all layers if no keyframes are visible. */
    selectAllKeys?(): void;
    /** Shows the tooltip of an element next to it. */
    showTip?(element: Element): void;
    settingsDialog?(): void;
  }
}

/** Lets users without a keyboard select and delete keyframes. */
export interface TouchSelectApi {
  /** Shows or hides the buttons next to the selected keyframes. */
  updateKeyBar(): void;
}

declare module "../../core/app" {
  interface Namespaces {
    TouchSelect?: TouchSelectApi;
  }
}

export const TouchSelect = {} as TouchSelectApi;
App.TouchSelect = TouchSelect;
