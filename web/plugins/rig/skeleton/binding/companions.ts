import type { Layer } from "../../../../core/records";
import { companionKinds } from "../../../../model/project/api";
import { isSkel } from "../figure/find";
import { groupsOf } from "./groups";

/** Returns the ids of the skeletons to which the layer or one of its groups is attached. */
export function skelRefs(layer: Layer): string[] {
  const bound = [layer, ...groupsOf(layer).map(({ store }) => store)];
  return bound.flatMap(({ bone }) => bone?.s ?? []);
}

/**
 * A skeleton and everything attached to it are copied and saved together. Children and track mattes of these layers
 * are included.
 */
companionKinds.add({
  id: "skeleton",
  of(gathered, all) {
    const chosen = [...gathered];
    const ids = new Set(chosen.flatMap((layer) => (isSkel(layer) ? [layer.id] : skelRefs(layer))));
    if (!ids.size) return [];
    const sources = new Set(chosen.flatMap(({ matte }) => matte?.src ?? []));
    const inside = new Set(chosen.map(({ id }) => id));
    return all.filter(
      (layer) =>
        ids.has(layer.id) ||
        sources.has(layer.id) ||
        inside.has(layer.parent ?? "") ||
        skelRefs(layer).some((id) => ids.has(id)),
    );
  },
});
