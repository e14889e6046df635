import type { Layer } from "../../../core/records";
import { isPiece } from "../../../model/pieces";
import { type CopiedKeyframe, continueMovement, continueOnPieces } from "../../../model/project/going-on";
import { successorOf } from "../../../model/project/lengthen";
import { hostedComp } from "../../../model/project/nesting";
import { compIn, timeInside } from "../../../model/project/within";
import { newId } from "../../../model/refs";
import { type BlockRef, MotionBlocks, type StrengthTrack } from "../motion-blocks-api";

const TIME_TOLERANCE_S = 1e-6;

/**
 * Finds a motion, such as walking, by its id. If a clip was cut during the motion, each part of the clip stores its
 * own record of the motion. All of these records have the same `run` and are returned.
 */
export function withContinuations(id: string): BlockRef[] {
  const found = MotionBlocks.find(id);
  const run = found?.blk.run;
  if (!found || !run) return found ? [found] : [];
  const others = MotionBlocks.all().filter(({ blk: motion }) => motion !== found.blk && motion.run === run);
  return [found, ...others.filter(({ owner }) => isPiece(owner, found.owner))];
}

/**
 * Keyframes of a motion, such as walking, were copied to other layers (`copies`). Returns a `StrengthTrack` for each
 * of these layers, so that the copied keyframes change too when the user makes the motion stronger or weaker. The
 * layer with the motion stores these records in `mstr.tr`.
 */
function tracksFor(
  { owner, blk: motion }: BlockRef,
  copies: readonly CopiedKeyframe[],
  fields: Partial<StrengthTrack>,
) {
  const blockTracks = (owner.mstr?.tr ?? []).filter((track) => track.blk === motion.id);
  return blockTracks.flatMap((track) => {
    const copiesOfTrack = copies.filter(({ from, prop }) => from.id === track.l && prop === track.p);
    return [...new Set(copiesOfTrack.map(({ layer }) => layer.id))].map((layerId) => ({
      ...track,
      ...fields,
      l: layerId,
    }));
  });
}

function addTracks(layer: Layer, tracks: readonly StrengthTrack[], k = 1): void {
  if (tracks.length) layer.mstr = { k, ...layer.mstr, tr: [...(layer.mstr?.tr ?? []), ...tracks] };
}

/**
 * Continues a motion, such as walking, in the clip that follows a cut. Each clip stores a record of its motions in
 * `mblk`, and each keyframe the id of its motion in `mb`. The id `run` tells that the records of both clips belong to
 * one motion.
 */
function addBlockTo(clip: Layer, found: BlockRef, copiedKeys: readonly CopiedKeyframe[]): void {
  const { owner, blk: motion } = found;
  const id = newId("mb");
  const timeShift = copiedKeys[0]!.key.t - copiedKeys[0]!.source.t;
  motion.run ??= newId("mr");
  for (const { key } of copiedKeys) key.mb = id;
  clip.mblk = [...(clip.mblk ?? []), { ...motion, id, t0: (motion.t0 ?? 0) + timeShift }];
  addTracks(clip, tracksFor(found, copiedKeys, { c: hostedComp(clip)!, blk: id }), owner.mstr?.k);
}

/**
 * Call this before a motion, such as walking, is moved or made longer. If the animated clip was cut, copies the
 * motion's keyframes to the clips after the cut, so that the motion continues there. `end`: the new end of the
 * motion.
 *
 * If the cut went through the motion, the later clip already has its own independent motion and stays as it is.
 */
export function continueBehindCuts(found: BlockRef, end: number): void {
  const keys = MotionBlocks.keysOf(found.blk.id);
  const times = keys.map(({ k: key }) => key.t);
  const { owner } = found;
  const movedKeys = new Set(keys.map(({ k: key }) => key));
  const isOverBefore = (clip: Layer) =>
    timeInside([owner], clip.start) > Math.max(...times) - TIME_TOLERANCE_S;
  const clipsOfMotion = new Set(withContinuations(found.blk.id).map((one) => one.owner));
  let hasOtherMotion = false;
  const isLeftOut = (clip: Layer) => {
    hasOtherMotion ||= !clipsOfMotion.has(clip) && !isOverBefore(clip);
    return hasOtherMotion || clipsOfMotion.has(clip);
  };
  const copiedKeys = continueMovement(owner, movedKeys, { end, without: isLeftOut });
  for (const clip of new Set(copiedKeys.map((one) => one.clip))) {
    addBlockTo(
      clip,
      found,
      copiedKeys.filter((one) => one.clip === clip),
    );
  }
  const copiedToPieces = continueOnPieces([...new Set(keys.map(({ l: layer }) => layer))], movedKeys, end);
  addTracks(owner, tracksFor(found, copiedToPieces, {}), owner.mstr?.k);
}

/** Remembers the keyframes and motions in the later parts of cut clips. The returned function restores them. */
export function rememberClipsBehind(layers: readonly Layer[]): () => void {
  const laterClips = new Set<Layer>();
  for (const layer of layers) {
    for (let clip = successorOf(layer); clip && !laterClips.has(clip); clip = successorOf(clip)) {
      for (const one of [clip, ...(compIn(clip)?.layers ?? [])]) laterClips.add(one);
    }
  }
  const noted = Array.from(laterClips, (layer) => ({
    layer,
    keys: { ...layer.keys },
    mblk: layer.mblk,
    mstr: layer.mstr,
  }));
  return () => {
    for (const { layer, keys, mblk, mstr } of noted) {
      layer.keys = { ...keys };
      Object.assign(layer, { mblk, mstr });
      if (!mblk) delete layer.mblk;
      if (!mstr) delete layer.mstr;
    }
  };
}
