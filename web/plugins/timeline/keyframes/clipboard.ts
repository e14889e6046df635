import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { refresh, selectedKeys } from "../../../panels/timeline/keys/find";
import { pickKeys, removeSelectedKeys } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import type { KeyClipboard } from "../keyframes-api";

type Item = KeyClipboard["items"][number];

let held: KeyClipboard | null = null;

export const hasClip = (): boolean => !!held;
export const clip = (): KeyClipboard | null => held;

/** Copies the selected keyframes. Returns false if there are none. */
export function copyKeys(): boolean {
  const items = selectedKeys().map(({ layer, prop, key }) => ({
    layerId: layer.id,
    prop,
    t: key.t,
    v: Anim._copy(key.v),
    interp: Anim.interpOf(key),
  }));
  if (!items.length) return false;
  held = { items, t0: Math.min(...items.map(({ t }) => t)), mark: App.project.mark };
  App.clipKind = "keys";
  UI.toast(`Đã sao chép ${items.length} keyframe`);
  return true;
}

/**
 * Returns the layers into which keyframes are pasted. Keyframes of a single layer are pasted into all selected
 * layers. Keyframes of several layers are pasted into the layers from which they were copied, if the same project
 * (`mark`) is still open.
 */
function targetsOf({ items, mark }: KeyClipboard): { layer: Layer; items: Item[] }[] {
  const sources = [...new Set(items.map(({ layerId }) => layerId))];
  const selected = sources.length === 1 ? App.getSelectedLayers() : [];
  if (selected.length) return selected.map((layer) => ({ layer, items }));
  if (mark !== App.project.mark) return [];
  return sources.flatMap((id) => {
    const layer = App.getLayer(id);
    return layer ? [{ layer, items: items.filter(({ layerId }) => layerId === id) }] : [];
  });
}

function putKey(layer: Layer, { prop, v, interp }: Omit<Item, "layerId" | "t">, t: number): string {
  const key = Anim.setKey(layer, prop, t, v);
  Anim.setInterp(key, interp);
  // The pasted keyframe may have replaced a keyframe that belongs to an effect (`fx`) and would be deleted with the
  // effect. The pasted one belongs to the user.
  delete key.fx;
  return key.id;
}

function pasteInto(layer: Layer, items: readonly Item[], shift: number): string[] {
  const existingProps = new Set(Anim.listProps(layer, true).map(({ prop }) => prop));
  const fitting = items.filter(({ prop }) => existingProps.has(prop));
  if (!fitting.length) return [];
  const made = fitting.map((item) => putKey(layer, item, Math.max(0, item.t + shift)));
  layer.expanded = true;
  const shown = new Set(Anim.listProps(layer).map(({ prop }) => prop));
  // The user may have hidden the timeline rows of some properties. If a pasted keyframe is in such a row, show all
  // rows of the layer.
  if (!fitting.every(({ prop }) => shown.has(prop))) layer.rt.show = layer.rt.reveal = null;
  return made;
}

/** Runs an edit that returns ids of keyframes, and selects these keyframes. */
function editKeys(label: string, make: () => string[]): number {
  const ids = App.edit(label, () => [...new Set(make())]);
  pickKeys(ids);
  refresh();
  return ids.length;
}

export function pasteKeys(): void {
  if (!held || App.Amplitude?.pasteFromKeyClip(held)) return;
  const from = held;
  const shift = App.state.time - from.t0;
  const count = editKeys("Dán keyframe", () =>
    targetsOf(from).flatMap(({ layer, items }) => pasteInto(layer, items, shift)),
  );
  if (count) UI.toast(`Đã dán ${count} keyframe`);
  else UI.toast("Không có thuộc tính phù hợp để dán (hãy chọn lớp đích)", "warn");
}

export function cutKeys(): void {
  if (!App.runCommand("keys.copy")) return;
  removeSelectedKeys("Cắt keyframe");
  refresh();
  UI.toast(`Đã cắt ${held!.items.length} keyframe — chọn đầu phát rồi bấm Dán`);
}

/** Duplicates the selected keyframes. The copies begin one frame after the last selected one. */
export function duplicateKeys(): void {
  const refs = selectedKeys().map(({ layer, prop, key }) => {
    return { layer, prop, t: key.t, v: Anim._copy(key.v), interp: Anim.interpOf(key) };
  });
  if (!refs.length) return;
  const times = refs.map(({ t }) => t);
  const offset = Math.max(...times) - Math.min(...times) + util.timeOfFrame(1);
  const count = editKeys("Nhân đôi keyframe", () =>
    refs.map(({ layer, t, ...item }) => putKey(layer, item, t + offset)),
  );
  UI.toast(`Đã nhân đôi ${count} keyframe`);
}
