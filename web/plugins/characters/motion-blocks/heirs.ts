import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { commitWorks } from "../../../model/history/api";
import { isCounterpart, isPiece } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { hostedComp } from "../../../model/project/nesting";
import { type MotionBlock, MotionBlocks } from "../motion-blocks-api";
import { dropBlocks, singleMotion } from "./blocks";

/**
 * State of a motion, such as walking, before the user's edit: the motion (`blk`), the layer that stores it (`owner`),
 * the strength of this layer's motions (`mstr`), and the id of the composition that contains the layer (`comp`).
 */
interface Motion {
  blk: MotionBlock;
  owner: Layer;
  mstr: Layer["mstr"];
  comp: string;
}

function motions(): Motion[] {
  const found: Motion[] = [];
  for (const { id, layers } of Project.allComps()) {
    for (const owner of layers) {
      for (const blk of owner.mblk ?? []) found.push({ blk, owner, mstr: owner.mstr, comp: id });
    }
  }
  return found;
}

/** The layers that a motion moves, each with the id of its composition. */
type CompIdsOfAnimatedLayers = ReadonlyMap<Layer, string>;

function layersMovedByMotions(): Map<string, Map<Layer, string>> {
  const found = new Map<string, Map<Layer, string>>();
  for (const { id, layers } of Project.allComps()) {
    for (const layer of layers) {
      for (const prop in layer.keys) {
        const list = layer.keys[prop]!;
        // `mb` is the id of the motion to which a keyframe belongs. This code runs after every edit, so it must be
        // fast. Neighbouring keyframes usually belong to the same motion and are looked up only once.
        let last: string | undefined;
        for (const { mb } of list) {
          if (mb && mb !== last) found.set(mb, (found.get(mb) ?? new Map()).set(layer, id));
          last = mb;
        }
      }
    }
  }
  return found;
}

/**
 * Each motion, such as walking, is stored on one layer (`owner`), whose timeline row shows the motion as a bar. Returns
 * whether this layer still shows the animated character: it must lie in one of the compositions with the animated
 * layers (`comps`), or show one of them as a nested composition.
 */
function isShownByOwner({ owner, comp, blk }: Motion, comps: ReadonlySet<string>): boolean {
  // `waits` marks a motion whose character isn't shown by any clip, for example because the clip was deleted.
  if (blk.waits) return false;
  const shown = hostedComp(owner);
  if (comps.has(comp) || comps.has(shown ?? "")) return true;
  return shown !== null && [...comps].some((id) => Project.compUses(shown, id));
}

/**
 * Chooses a clip that can store the motion instead of `owner`. The clip must show one of the compositions with the
 * animated layers (`comps`). Clips that were cut from the same clip as `owner` are preferred, then clips in the same
 * composition, then copies of `owner` in other ones.
 */
function clipFor({ owner, comp }: Motion, comps: ReadonlySet<string>): Layer | undefined {
  const clips = Project.allLayers().filter((layer) => comps.has(hostedComp(layer) ?? ""));
  return (
    clips.find((clip) => isPiece(clip, owner)) ??
    clips.find((clip) => Project.compIdOf(clip) === comp) ??
    clips.find((clip) => isCounterpart(clip, owner)) ??
    clips[0]
  );
}

function moveMotion({ blk, mstr }: Motion, to: Layer, waits: boolean): void {
  const { waits: _, ...record } = blk;
  MotionBlocks.handOver(singleMotion({ mstr }, { ...record, ...(waits && { waits }) }), to);
}

/**
 * Chooses a layer inside the character's composition to store a motion, such as walking. Used if no clip shows this
 * composition.
 *
 * `owner` is the layer that stored the motion before. If it was cut into several clips, one of these is chosen,
 * otherwise the character's main layer.
 */
function layerInCharacter({ owner }: Motion, animatedLayers: CompIdsOfAnimatedLayers): Layer {
  const [first, characterCompId] = [...animatedLayers][0]!;
  const { layers } = Project.getCompData(characterCompId)!;
  return (
    layers.find((layer) => isPiece(layer, owner)) ??
    layers.find((layer) => App.CharRig?.isFigure(layer)) ??
    first
  );
}

/**
 * Each motion, such as walking, is stored on one layer (`owner`), whose timeline row shows the motion as a bar. Moves
 * the motion to another layer if the user has deleted `owner`, or if `owner` no longer shows the animated character.
 *
 * `isStored`: false if `owner` was deleted. The record of the motion (`blk`) has the field `waits` while no clip
 * shows the character.
 */
function findOwner(motion: Motion, animatedLayers: CompIdsOfAnimatedLayers, isStored: boolean): void {
  const { blk, owner, comp } = motion;
  const comps = new Set(animatedLayers.values());
  if (isStored && isShownByOwner(motion, comps)) return;
  const wasInSameComp = comps.has(comp) && !blk.waits;
  const clip = wasInSameComp ? undefined : clipFor(motion, comps);
  if (isStored && blk.waits && !clip) return;
  if (isStored) dropBlocks(owner, (id) => id === blk.id);
  moveMotion(motion, clip ?? layerInCharacter(motion, animatedLayers), !clip && !wasInSameComp);
}

/**
 * Keeps motions connected with a visible clip. When the clip that owns a character's motions is deleted or replaced,
 * the motions move to another clip that shows the character. Motions without any keyframes are deleted.
 */
commitWorks.add({
  id: "motions",
  order: 97,
  begin: motions,
  run(before: readonly Motion[]) {
    const now = motions();
    if (!now.length && !before.length) return;
    const moved = layersMovedByMotions();
    const owned = new Set(now.map(({ blk }) => blk.id));
    for (const { owner, blk } of now) if (!moved.has(blk.id)) dropBlocks(owner, (id) => id === blk.id);
    for (const motion of [...now, ...before.filter(({ blk }) => !owned.has(blk.id))]) {
      const layers = moved.get(motion.blk.id);
      if (layers) findOwner(motion, layers, owned.has(motion.blk.id));
    }
  },
});
