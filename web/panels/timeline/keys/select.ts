import { App } from "../../../core/app";
import { markKeys, pick } from "../../../shell/commands/targets";

/**
 * Selects keyframes and their layers for a press of the user. The selected property stays selected if one of the
 * keyframes lies in its row: when the keyframe has been deleted, keys don't act on the whole layer then.
 */
export function selectKeys(keyIds: readonly string[], layerIds: readonly string[]): void {
  const row = App.state.selectedProp;
  // The layers must be selected first, because that clears the selected keyframes.
  App.setSelection(layerIds);
  if (keyIds.length) pick("keys");
  markKeys(keyIds);
  const inRow = row && App.getLayer(row.layerId)?.keys[row.prop];
  if (inRow?.some(({ id }) => keyIds.includes(id))) App.state.selectedProp = row;
}
