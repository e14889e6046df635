import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import type { AutoFitApi } from "../../shell/api";

declare module "../../shell/api" {
  interface AutoFitApi {
    /**
     * Whether the composition's duration changes automatically, so that the composition ends with its last clip. If
     * `comp` is omitted, this is the open composition.
     */
    isOn(comp?: Composition): boolean;
    /**
     * If the composition's automatic duration is on, makes the composition end together with its last clip. Returns
     * true if anything has changed.
     */
    fitComp(comp?: Composition | null, layers?: Layer[] | null): boolean;
    /** Switches the automatic duration of the open composition on or off, as one undo step. */
    set(on: boolean): void;
  }
}

export const AutoFit = {} as AutoFitApi;
App.AutoFit = AutoFit;
