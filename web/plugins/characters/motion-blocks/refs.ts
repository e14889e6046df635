import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { hostedComp } from "../../../model/project/nesting";
import { refs } from "../../../model/refs";
import { MotionBlocks, type StrengthTrack } from "../motion-blocks-api";
import { singleMotion } from "./blocks";

const keysOf = (layer: Layer) => Object.values(layer.keys).flat();

/**
 * Removes motions from a copied layer if the motions' keyframes weren't copied. Such a motion still refers to the
 * keyframes of the original layer: if the user changed the motion's strength on the copy, the original would move
 * differently.
 */
function removeForeignMotions(
  layer: Layer,
  motionsWithKeys: ReadonlySet<string | undefined>,
  copiedLayerIds: ReadonlySet<string>,
): void {
  const { mblk: motions, mstr: strength } = layer;
  if (motions) layer.mblk = motions.filter(({ id }) => motionsWithKeys.has(id));
  if (strength?.tr)
    strength.tr = strength.tr.filter(
      ({ l: layerId, blk: motionId }) =>
        copiedLayerIds.has(layerId ?? "") && (!motionId || motionsWithKeys.has(motionId)),
    );
  if (!layer.mblk?.length) delete layer.mblk;
  if (!strength?.tr?.length) delete layer.mstr;
}

/**
 * Several clips can show the same character, but only one of them stores the character's motions. Gives a copied clip
 * all these motions, even if another clip stores them.
 */
function copySharedMotions(copy: Layer): void {
  const shown = hostedComp(copy);
  if (!shown) return;
  const known = new Set(copy.mblk?.map(({ id }) => id));
  const others = MotionBlocks.all().filter(
    ({ owner, blk: motion }) => hostedComp(owner) === shown && !known.has(motion.id),
  );
  for (const { owner, blk: motion } of others) MotionBlocks.handOver(singleMotion(owner, motion), copy);
}

refs.add({
  id: "motion-blocks",
  renew(layer, renew) {
    copySharedMotions(layer);
    for (const block of layer.mblk ?? []) {
      block.origin ??= block.id;
      block.id = renew("block", block.id, "mb");
    }
  },
  visit(layer, ref) {
    for (const key of keysOf(layer)) if (key.mb) key.mb = ref("block", key.mb) ?? undefined;
    for (const track of layer.mstr?.tr ?? []) {
      if (track.c) track.c = ref("comp", track.c) ?? undefined;
      if (track.l) track.l = ref("layer", track.l, "anywhere") ?? undefined;
      if (track.blk) track.blk = ref("block", track.blk) ?? undefined;
    }
  },
  spread({ mstr }, more) {
    const copied = (track: StrengthTrack) => {
      const layerId = track.l && more(track.l);
      return layerId ? [track, { ...util.clone(track), l: layerId }] : [track];
    };
    if (mstr?.tr) mstr.tr = mstr.tr.flatMap(copied);
  },
  tidy(copies, pieces) {
    const blocks = new Set(copies.flatMap(({ mblk }) => mblk ?? []).map(({ id }) => id));
    // A layer may be copied without the motion that animates it, such as walking. Its keyframes then become ordinary
    // ones: the motion's id (`mb`) and the data for changing its strength (`md`) are deleted.
    //
    // Clips that were created by a cut (`pieces`) stay connected with the motion.
    const copiedKeys = copies.filter((layer) => !pieces.has(layer)).flatMap(keysOf);
    for (const key of copiedKeys) {
      if (!key.mb || blocks.has(key.mb)) continue;
      // The field `mo`, the keyframe's exact time within the motion, stays: keyframes without it are rounded to whole
      // frames.
      delete key.mb;
      delete key.md;
    }
    const keys = copies.flatMap(keysOf).filter(({ mb }) => mb);
    const motionsWithKeys = new Set(keys.map(({ mb }) => mb));
    const copiedLayerIds = new Set(copies.map(({ id }) => id));
    for (const layer of copies) {
      removeForeignMotions(layer, motionsWithKeys, copiedLayerIds);
      for (const { id } of layer.mblk ?? []) motionsWithKeys.delete(id);
    }
  },
});
