/**
 * Repairs motions, such as walking, when a cut clip is made longer again.
 *
 * The layers that the cut has removed from the clip's composition then return from a hidden copy (see `regrow.ts`).
 * Their keyframes still contain the ids of the motions in this copy. This code replaces them by the ids of the same
 * motions in the visible clip. The timeline then shows each motion as one bar again, and the user can change the
 * strength of the whole motion.
 */

import { App } from "../../../core/app";
import type { Keyframe, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { commitWorks } from "../../../model/history/api";
import { isCounterpart } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { hostedComp } from "../../../model/project/nesting";
import { newId } from "../../../model/refs";
import { type BlockRef, type MotionBlock, MotionBlocks } from "../motion-blocks-api";
import { rescale, strengthOf } from "./strength";

const originOf = ({ origin, id }: MotionBlock): string => origin ?? id;

/**
 * Returns the records of all motions in hidden compositions, by the motions' ids. Hidden compositions keep what a cut
 * has removed.
 */
function hiddenMotions(): Map<string | undefined, BlockRef> {
  const found = new Map<string | undefined, BlockRef>();
  for (const { comp, layers } of Project.storedComps()) {
    if (!comp.hidden) continue;
    for (const owner of layers) for (const blk of owner.mblk ?? []) found.set(blk.id, { owner, blk });
  }
  return found;
}

/**
 * `blk` is the record of a motion in a hidden composition. Returns the record of the same motion in the visible
 * composition `compId`, or on a clip that shows this composition. Creates the record if there is none.
 */
function sameMotionIn(compId: string, { blk }: BlockRef): BlockRef {
  const clips = Project.allLayers().filter((layer) => hostedComp(layer) === compId);
  const { layers } = Project.getCompData(compId)!;
  const owners = new Set([...clips, ...layers]);
  const known = MotionBlocks.all().find(
    (one) => owners.has(one.owner) && originOf(one.blk) === originOf(blk),
  );
  if (known) return known;
  const owner = clips[0] ?? layers[0]!;
  const made = { ...util.clone(blk), origin: originOf(blk), id: newId("mb") };
  owner.mblk = [...(owner.mblk ?? []), made];
  return { owner, blk: made };
}

function join(layer: Layer, compId: string, hidden: BlockRef, keys: readonly Keyframe[]): void {
  const { owner, blk } = sameMotionIn(compId, hidden);
  for (const key of keys) key.mb = blk.id;
  const { mstr } = hidden.owner;
  const isOwn = (id: string | undefined) => {
    const original = App.findLayer(id);
    return original !== null && isCounterpart(original, layer);
  };
  const tracks = (mstr?.tr ?? [])
    .filter((track) => track.blk === hidden.blk.id && isOwn(track.l))
    .map((track) => ({ ...util.clone(track), c: compId, l: layer.id, blk: blk.id }));
  owner.mstr = { k: mstr?.k ?? 1, ...owner.mstr, tr: [...(owner.mstr?.tr ?? []), ...tracks] };
  // The user may have made the motion stronger or weaker since its composition was cut.
  for (const track of tracks) rescale(track, strengthOf(owner, track));
}

commitWorks.add({
  id: "returned-motions",
  order: 96,
  run() {
    const hidden = hiddenMotions();
    if (!hidden.size) return;
    for (const { id, layers } of Project.allComps()) {
      for (const layer of layers) {
        const keys = Object.values(layer.keys)
          .flat()
          .filter(({ mb }) => hidden.has(mb));
        for (const motion of new Set(keys.map(({ mb }) => mb))) {
          const own = keys.filter(({ mb }) => mb === motion);
          join(layer, id, hidden.get(motion)!, own);
        }
      }
    }
  },
});
