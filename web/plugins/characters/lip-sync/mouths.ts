import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import type { SwitchData } from "../switch-layer-api";

/**
 * Whether the layer can show mouth shapes. This is true for all switch layers, which show one of several pictures.
 */
export const canShowMouthShapes = (layer: Layer | null | undefined): layer is Layer =>
  App.Switch?.isSwitch(layer) ?? false;

export const picturesOf = (layer: Layer | null | undefined): SwitchData["items"] =>
  (layer?.data as unknown as SwitchData | undefined)?.items ?? [];
