import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { hostedComp } from "../../../model/project/nesting";
import { refs } from "../../../model/refs";
import { MotionBlocks, type StrengthTrack } from "../motion-blocks-api";
import { ownPart } from "./blocks";

const keysOf = (layer: Layer) => Object.values(layer.keys).flat();

/** A layer that was copied without the keyframes of its motions would go on moving those of the original. */
function keepOwn(layer: Layer, used: ReadonlySet<string | undefined>, copied: ReadonlySet<string>): void {
  const { mblk, mstr } = layer;
  if (mblk) layer.mblk = mblk.filter(({ id }) => used.has(id));
  if (mstr?.tr) mstr.tr = mstr.tr.filter(({ l, blk }) => copied.has(l ?? "") && (!blk || used.has(blk)));
  if (!layer.mblk?.length) delete layer.mblk;
  if (!mstr?.tr?.length) delete layer.mstr;
}

/**
 * Of all clips that show a character one has its motions. Another one that is copied may get a character of its own,
 * which then has them as well; if it doesn't, they are left out again.
 */
function takeShared(copy: Layer): void {
  const shown = hostedComp(copy);
  if (!shown) return;
  const known = new Set(copy.mblk?.map(({ id }) => id));
  const others = MotionBlocks.all().filter(
    ({ owner, blk }) => hostedComp(owner) === shown && !known.has(blk.id),
  );
  for (const { owner, blk } of others) MotionBlocks.handOver(ownPart(owner, blk), copy);
}

refs.add({
  id: "motion-blocks",
  renew(layer, renew) {
    takeShared(layer);
    for (const block of layer.mblk ?? []) block.id = renew("block", block.id, "mb");
  },
  visit(layer, ref) {
    for (const key of keysOf(layer)) if (key.mb) key.mb = ref("block", key.mb) ?? undefined;
    for (const track of layer.mstr?.tr ?? []) {
      if (track.c) track.c = ref("comp", track.c) ?? undefined;
      if (track.l) track.l = ref("layer", track.l) ?? undefined;
      if (track.blk) track.blk = ref("block", track.blk) ?? undefined;
    }
  },
  spread({ mstr }, more) {
    const copied = (track: StrengthTrack) => {
      const l = track.l && more(track.l);
      return l ? [track, { ...util.clone(track), l }] : [track];
    };
    if (mstr?.tr) mstr.tr = mstr.tr.flatMap(copied);
  },
  tidy(copies, pieces) {
    const blocks = new Set(copies.flatMap(({ mblk }) => mblk ?? []).map(({ id }) => id));
    // The second part of a limb that was cut still belongs to the motion; what was copied inside of it does not.
    const own = copies.filter((layer) => !pieces.has(layer)).flatMap(keysOf);
    for (const key of own) {
      if (!key.mb || blocks.has(key.mb)) continue;
      delete key.mb;
      delete key.mo;
      delete key.md;
    }
    const keys = copies.flatMap(keysOf).filter(({ mb }) => mb);
    const used = new Set(keys.map(({ mb }) => mb));
    const copied = new Set(copies.map(({ id }) => id));
    for (const layer of copies) {
      keepOwn(layer, used, copied);
      for (const { id } of layer.mblk ?? []) used.delete(id);
    }
  },
});
