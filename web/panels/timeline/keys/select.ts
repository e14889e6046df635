import { App } from "../../../core/app";

/**
 * Selects keyframes and their layers. The layers must be selected first, because that clears the selected keyframes.
 */
export function selectKeys(keyIds: string[], layerIds: readonly string[]): void {
  App.setSelection(layerIds);
  App.state.selectedKeys = keyIds;
}
