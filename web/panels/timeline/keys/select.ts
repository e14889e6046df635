import { App } from "../../../core/app";

/** Selects keyframes and their layers, in the order that keeps both: newly selected layers end a selection of keys. */
export function selectKeys(keyIds: string[], layerIds: readonly string[]): void {
  App.setSelection(layerIds);
  App.state.selectedKeys = keyIds;
}
