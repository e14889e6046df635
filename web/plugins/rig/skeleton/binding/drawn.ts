import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { commitWorks } from "../../../../model/history/api";
import { Skeleton } from "../../skeleton-api";
import { toolKind } from "../editing/selection";
import { attachedTo } from "../figure/active";
import { isBend } from "../figure/carry";
import { chosenSkel } from "../figure/find";
import { groupsOf } from "./groups";
import { restackSides } from "./order";

/** Ids of the layers and groups that existed before an edit. */
interface ExistingIds {
  layers: Set<string>;
  groups: Set<string>;
}

const keyOf = (layer: Layer, group: string): string => `${layer.id}/${group}`;

function existingIds(): ExistingIds {
  const { layers } = App.project;
  const groups = layers.flatMap((layer) => groupsOf(layer).map(({ id }) => keyOf(layer, id)));
  return { layers: new Set(layers.map(({ id }) => id)), groups: new Set(groups) };
}

const drawsOnBone = (): boolean => Boolean(toolKind() && Skeleton.sel.bones.length && chosenSkel());

/**
 * Attaches a layer to a bone if the layer is new, that is, not listed in `before`. Of an older layer, only new shape
 * groups are attached. Returns whether anything was attached.
 */
function bindNew(layer: Layer, before: ExistingIds, skeleton: Layer, boneId: string): boolean {
  if (!before.layers.has(layer.id)) {
    const isDrawn = layer.type === "drawing" || App.Shape?.isShape(layer) === true;
    return isDrawn && !layer.bone && Skeleton.attachRigid(layer, skeleton, boneId);
  }
  const { bone } = layer;
  if (attachedTo(skeleton)(layer) && !isBend(bone) && bone?.b === boneId) return false;
  const fresh = groupsOf(layer).filter(
    ({ id, store, paths }) => !before.groups.has(keyOf(layer, id)) && !store.bone && paths.length,
  );
  return fresh.filter(({ id }) => Skeleton.attachGroup(layer, id, skeleton, boneId)).length > 0;
}

let running = false;

/**
 * If a bone is selected while the user draws, the new drawing is attached to this bone. Drawing and attaching are one
 * undo step.
 */
commitWorks.add({
  id: "skeleton",
  order: 10,
  begin: () => (drawsOnBone() ? existingIds() : null),
  run(before) {
    const skeleton = chosenSkel();
    const [boneId] = Skeleton.sel.bones;
    if (!before || !skeleton || !boneId || running || !toolKind()) return;
    running = true;
    try {
      const bound = App.project.layers.filter(
        (layer) => layer !== skeleton && bindNew(layer, before, skeleton, boneId),
      );
      if (bound.length) restackSides(skeleton);
    } finally {
      running = false;
    }
  },
});
