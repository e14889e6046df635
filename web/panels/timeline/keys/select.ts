import { App } from "../../../core/app";
import { pick } from "../../../shell/commands/targets";

/**
 * Selects keyframes and their layers for a press of the user. The layers must be selected first, because that clears
 * the selected keyframes.
 */
export function selectKeys(keyIds: string[], layerIds: readonly string[]): void {
  App.setSelection(layerIds);
  if (keyIds.length) pick("keys");
  App.state.selectedKeys = keyIds;
}
