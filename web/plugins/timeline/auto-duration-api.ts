import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import type { AutoFitApi } from "../../shell/api";

declare module "../../shell/api" {
  interface AutoFitApi {
    /** Whether the composition's duration follows its content; without an argument the open one's. */
    isOn(comp?: Composition): boolean;
    /** True when the composition or one of its layers was changed. */
    fitComp(comp?: Composition | null, layers?: Layer[] | null): boolean;
    /** Switches it for the open composition, as one undo step. */
    set(on: boolean): void;
  }
}

export const AutoFit = {} as AutoFitApi;
App.AutoFit = AutoFit;
