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
  const others = MotionBlocks.all().filter(({ blk }) => blk !== found.blk && blk.run === run);
  return [found, ...others.filter(({ owner }) => isPiece(owner, found.owner))];
}

/**
 * Keyframes of a motion, such as walking, were copied to other layers (`copies`). Returns an entry for the list
 * `mstr.tr` for each of these layers. Because of these entries, the copied keyframes change too when the user makes
 * the motion stronger or weaker.
 */
function tracksFor(
  { owner, blk }: BlockRef,
  copies: readonly CopiedKeyframe[],
  fields: Partial<StrengthTrack>,
) {
  const blockTracks = (owner.mstr?.tr ?? []).filter((track) => track.blk === blk.id);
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
 * Continues a motion, such as walking, in the clip that follows a cut. Both clips store their own record of the
 * motion. The shared id `run` connects the two records.
 */
function addBlockTo(clip: Layer, found: BlockRef, made: readonly CopiedKeyframe[]): void {
  const { owner, blk } = found;
  const id = newId("mb");
  const timeShift = made[0]!.key.t - made[0]!.source.t;
  blk.run ??= newId("mr");
  for (const { key } of made) key.mb = id;
  clip.mblk = [...(clip.mblk ?? []), { ...blk, id, t0: (blk.t0 ?? 0) + timeShift }];
  addTracks(clip, tracksFor(found, made, { c: hostedComp(clip)!, blk: id }), owner.mstr?.k);
}

/**
 * Call this before a motion, such as walking, is made longer or moved, so that it will last until the time `end`. If
 * its clip was cut, copies the motion's keyframes to the clips after the cut, so that the motion continues there.
 *
 * If the cut went through the motion, the later clip already has its own independent motion and stays as it is.
 */
export function continueBehindCuts(found: BlockRef, end: number): void {
  const keys = MotionBlocks.keysOf(found.blk.id);
  const times = keys.map(({ k: key }) => key.t);
  const { owner } = found;
  const own = new Set(keys.map(({ k: key }) => key));
  const rested = (clip: Layer) => timeInside([owner], clip.start) > Math.max(...times) - TIME_TOLERANCE_S;
  const joined = new Set(withContinuations(found.blk.id).map((one) => one.owner));
  let isAnother = false;
  const without = (clip: Layer) => {
    isAnother ||= !joined.has(clip) && !rested(clip);
    return isAnother || joined.has(clip);
  };
  const made = continueMovement(owner, own, { end, without });
  for (const clip of new Set(made.map((one) => one.clip))) {
    addBlockTo(
      clip,
      found,
      made.filter((one) => one.clip === clip),
    );
  }
  const beside = continueOnPieces([...new Set(keys.map(({ l: layer }) => layer))], own, end);
  addTracks(owner, tracksFor(found, beside, {}), owner.mstr?.k);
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
