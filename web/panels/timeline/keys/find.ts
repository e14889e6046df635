import { App } from "../../../core/app";
import type { Keyframe, Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";

/** A keyframe of the open composition, with its layer and property. */
export interface KeyRef {
  layer: Layer;
  prop: string;
  key: Keyframe;
}

/** Yields every keyframe of the open composition. */
function* allKeys(): Generator<KeyRef> {
  for (const layer of App.project.layers) {
    for (const [prop, keys] of Object.entries(layer.keys)) {
      for (const key of keys) yield { layer, prop, key };
    }
  }
}

export function findKey(id: string): KeyRef | null {
  for (const ref of allKeys()) if (ref.key.id === id) return ref;
  return null;
}

/** Returns the keyframes with these ids, in the same order. Ids of deleted keyframes are skipped. */
export function findKeys(ids: readonly string[]): KeyRef[] {
  const wanted = new Set(ids);
  const found = new Map<string, KeyRef>();
  for (const ref of allKeys()) {
    if (wanted.has(ref.key.id) && !found.has(ref.key.id)) found.set(ref.key.id, ref);
  }
  return ids.map((id) => found.get(id)).filter((ref) => ref !== undefined);
}

export const selectedKeys = (): KeyRef[] => findKeys(App.state.selectedKeys);

export function refresh(): void {
  App.Timeline?.schedule();
  Renderer.request();
}
