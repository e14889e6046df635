import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import type { SwitchData } from "../switch-layer-api";

/** Whether the layer is a switch layer: it shows one of several pictures, such as mouth shapes. */
export const isMouth = (layer: Layer | null | undefined): layer is Layer =>
  App.Switch?.isSwitch(layer) ?? false;

export const picturesOf = (layer: Layer | null | undefined): SwitchData["items"] =>
  (layer?.data as unknown as SwitchData | undefined)?.items ?? [];
