import { App } from "../../../core/app";
import { markKeys, pick } from "../../../shell/commands/targets";

/**
 * Selects the keyframes that the user has pressed, and their layers. If one of the keyframes lies in the row of the
 * selected property, the property stays selected. So if the user deletes the keyframe and presses Delete again, the
 * layer isn't deleted.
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
