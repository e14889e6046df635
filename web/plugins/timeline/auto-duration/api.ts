import { App } from "../../../core/app";
import type { AutoFitApi } from "../../../core/ports";
import type { Composition, Layer } from "../../../core/records";

declare module "../../../core/ports" {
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
