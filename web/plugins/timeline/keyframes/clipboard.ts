import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { refresh, selectedKeys } from "../../../panels/timeline/keys/find";
import { removeSelectedKeys } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import type { KeyClipboard } from "../keyframes-api";

type Item = KeyClipboard["items"][number];

let held: KeyClipboard | null = null;

export const hasClip = (): boolean => !!held;
export const clip = (): KeyClipboard | null => held;

/** True when there was something to copy. */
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

/** One layer's keyframes go to every selected layer, those of several layers back to their own. */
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
  // It may have taken the place of an effect's, and would go with that.
  delete key.fx;
  return key.id;
}

function pasteInto(layer: Layer, items: readonly Item[], shift: number): string[] {
  const known = new Set(Anim.listProps(layer, true).map(({ prop }) => prop));
  const fitting = items.filter(({ prop }) => known.has(prop));
  if (!fitting.length) return [];
  const made = fitting.map((item) => putKey(layer, item, Math.max(0, item.t + shift)));
  layer.expanded = true;
  const shown = new Set(Anim.listProps(layer).map(({ prop }) => prop));
  // What was pasted is seen, whichever rows the user had picked before.
  if (!fitting.every(({ prop }) => shown.has(prop))) layer.rt.show = layer.rt.reveal = null;
  return made;
}

/** Puts the ids of what an edit made into the selection, each once. */
function editKeys(label: string, make: () => string[]): number {
  const ids = App.edit(label, () => [...new Set(make())]);
  App.state.selectedKeys = ids;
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

/** The copies form the same group again, one frame after the last selected one. */
export function duplicateKeys(): void {
  const refs = selectedKeys().map(({ layer, prop, key }) => {
    return { layer, prop, t: key.t, v: Anim._copy(key.v), interp: Anim.interpOf(key) };
  });
  if (!refs.length) return;
  const times = refs.map(({ t }) => t);
  const offset = Math.max(...times) - Math.min(...times) + 1 / (App.project.comp.fps || 30);
  const count = editKeys("Nhân đôi keyframe", () =>
    refs.map(({ layer, t, ...item }) => putKey(layer, item, t + offset)),
  );
  UI.toast(`Đã nhân đôi ${count} keyframe`);
}
