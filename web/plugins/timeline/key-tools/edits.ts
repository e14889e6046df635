import { App } from "../../../core/app";
import type { Layer, PropValue } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { allowedTime } from "../../../model/anim/moving";
import type { Interpolation } from "../../../model/layer";
import { refresh, selectedKeys } from "../../../panels/timeline/keys/find";
import { mergeKeys } from "../../../panels/timeline/keys/retime";
import { UI } from "../../../ui/api";
import { type KeyGroup, KeyTools, type KeyToolsApi } from "../key-tools-api";

/** Adds a keyframe with the value that the property has at this time. Returns false if the property has no value. */
function addKeyAt(layer: Layer, prop: string, t: number): boolean {
  const value = Anim.valueRaw(layer, prop, t);
  if (value !== undefined) Anim.setKey(layer, prop, t, value);
  return value !== undefined;
}

/**
 * Makes the animation between these keyframes run backwards. Each keyframe keeps its id, and the first and last times
 * don't change.
 */
function reverseGroup({ layer, prop, keys }: KeyGroup): void {
  const before = keys.map((key) => ({ t: key.t, v: Anim._copy(key.v), mode: Anim.interpOf(key) }));
  const last = keys.length - 1;
  const startPlusEnd = before[0]!.t + before[last]!.t;
  for (const [i, key] of keys.entries()) {
    const source = before[last - i]!;
    key.t = allowedTime(key, startPlusEnd - source.t);
    key.v = source.v;
    // The keyframe no longer belongs to the effect that may have created it.
    delete key.fx;
    // `mode` is the interpolation from one keyframe to the next. Because the order is reversed, take the mode of the
    // matching segment and exchange "ease in" and "ease out".
    if (i < last) Anim.setInterp(key, mirror(before[last - i - 1]!.mode));
  }
  // If only some of the keyframes were reversed, one may have landed on the frame of another.
  const list = layer.keys[prop]!;
  mergeKeys(keys.map((key) => ({ key, t: key.t, list })));
  Anim.sorted(layer, prop);
}

const MIRRORED: Partial<Record<Interpolation, Interpolation>> = { easeIn: "easeOut", easeOut: "easeIn" };
const mirror = (mode: Interpolation): Interpolation => MIRRORED[mode] ?? mode;

export const edits = {
  mirror,

  keyNow(props, label, targets = App.getSelectedLayers()) {
    if (!targets.length) {
      UI.toast("Hãy chọn một clip trước", "warn");
      return 0;
    }
    const count = App.edit(label, () => {
      const wanted = targets.flatMap((layer) =>
        (typeof props === "function" ? props(layer) : props).map((prop) => ({ layer, prop })),
      );
      const keyed = wanted.filter(({ layer, prop }) => addKeyAt(layer, prop, App.state.time));
      return keyed.length;
    });
    refresh();
    return count;
  },

  groupsOfSelected() {
    const groups = new Map<string, KeyGroup>();
    for (const { layer, prop, key } of selectedKeys()) {
      const id = `${layer.id} ${prop}`;
      const group = groups.get(id) ?? { layer, prop, keys: [] };
      groups.set(id, group);
      group.keys.push(key);
    }
    for (const { keys } of groups.values()) keys.sort((a, b) => a.t - b.t);
    return [...groups.values()];
  },

  reverse() {
    const groups = KeyTools.groupsOfSelected().filter(({ keys }) => keys.length > 1);
    if (!groups.length) {
      UI.toast("Hãy chọn ít nhất 2 keyframe của cùng một thuộc tính", "warn");
      return 0;
    }
    App.edit("Đảo ngược thời gian keyframe", () => {
      groups.forEach(reverseGroup);
    });
    refresh();
    return groups.length;
  },
} satisfies Partial<KeyToolsApi>;

const MAX_VALUE_ERROR = 0.0001;

/** Whether two values are equal except for rounding errors. */
export function same(a: PropValue, b: PropValue): boolean {
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((value, i) => same(value, b[i]!));
  }
  if (typeof a !== "number" || typeof b !== "number") return false;
  return Math.abs(a - b) <= MAX_VALUE_ERROR * Math.max(1, Math.abs(a), Math.abs(b));
}
