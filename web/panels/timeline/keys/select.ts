import { App } from "../../../core/app";
import { markKeys, pick } from "../../../shell/commands/targets";

/**
 * Selects keyframes and their layers for a press of the user. The layers must be selected first, because that clears
 * the selected keyframes.
 */
export function selectKeys(keyIds: readonly string[], layerIds: readonly string[]): void {
  App.setSelection(layerIds);
  if (keyIds.length) pick("keys");
  markKeys(keyIds);
}
