import type { Layer } from "../../../core/records";
import type { SwitchData } from "../switch-layer-api";

/** A layer that shows one of several pictures. */
export const isMouth = (layer: Layer | null | undefined): layer is Layer => layer?.type === "switch";

export const picturesOf = (layer: Layer | null | undefined): SwitchData["items"] =>
  (layer?.data as unknown as SwitchData | undefined)?.items ?? [];
