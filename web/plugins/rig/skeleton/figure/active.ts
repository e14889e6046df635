import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { pieceAt, piecesOf } from "../../../../model/pieces";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { chosenSkel, findSkel, isSkel, skels } from "./find";

/**
 * Returns a function that tells whether a layer or shape group is attached to this skeleton. If the skeleton was cut into
 * several clips, it doesn't matter to which of them.
 */
export function attachedTo(skeleton: Layer): (item: { bone?: { s: string } | undefined }) => boolean {
  const ids = new Set(skeleton.pieceOf ? piecesOf(skeleton).map(({ id }) => id) : [skeleton.id]);
  return ({ bone }) => bone !== undefined && ids.has(bone.s);
}

/**
 * Returns the skeletons that move the layer, its parents or its shape groups. If the layer itself is a skeleton, it is
 * included. If a skeleton was cut into several clips, the one at the playhead is returned.
 */
export function skeletonsOf(layer: Layer): Layer[] {
  const { time } = App.state;
  const groups = App.Shape?.groupList(layer) ?? [];
  const movers = [
    layer,
    ...Renderer.carriersOf(layer, time),
    ...groups.map(({ store }) => findSkel(store.bone?.s)),
  ];
  return movers.flatMap((one) => (one && isSkel(one) ? pieceAt(one, time) : []));
}

/** Returns a skeleton that the user sees at the playhead. If there is none, returns one that is shown at another time. */
function visibleSkel(): Layer | null {
  const visible = skels().filter((one) => one.visible);
  return visible.find((one) => Renderer.isActive(one, App.state.time)) ?? visible[0] ?? null;
}

export const choosing = {
  skeletonsOf,

  activeSkel() {
    const selected = App.getSelectedLayers();
    const layer = selected.find(isSkel) ?? selected[0];
    const chosen = Skeleton.sel.bones.length ? chosenSkel() : null;
    return chosen ?? (layer && skeletonsOf(layer)[0]) ?? visibleSkel();
  },
} satisfies Partial<SkeletonApi>;
