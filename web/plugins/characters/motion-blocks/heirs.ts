import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { commitWorks } from "../../../model/history/api";
import { isPiece } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { hostedComp } from "../../../model/project/nesting";
import { type MotionBlock, MotionBlocks } from "../motion-blocks-api";
import { dropBlocks, singleMotion } from "./blocks";

/**
 * A motion, such as walking, at the beginning of an edit. `owner` is the layer that stores the motion, `mstr` is the
 * strength of this layer's motions, and `comp` is the id of its composition.
 */
interface Motion {
  blk: MotionBlock;
  owner: Layer;
  mstr: Layer["mstr"];
  comp: string | null;
}

const motions = (): Motion[] =>
  MotionBlocks.all().map(({ blk, owner }) => ({
    blk,
    owner,
    mstr: owner.mstr,
    comp: Project.compIdOf(owner),
  }));

/** The layers that a motion moves, each with the id of its composition. */
type Moved = ReadonlyMap<Layer, string>;

function layersMovedByMotions(): Map<string, Map<Layer, string>> {
  const found = new Map<string, Map<Layer, string>>();
  for (const { id, layers } of Project.allComps()) {
    for (const layer of layers) {
      for (const list of Object.values(layer.keys)) {
        // This code runs after every edit, so it must be fast. Neighbouring keyframes usually belong to the same
        // motion and are looked up only once.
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
 * Whether the motion can stay stored on its present layer (`owner`). This layer must show the composition with the
 * moved layers, or lie in the same composition as they do.
 */
function isShownByOwner({ owner, comp, blk }: Motion, comps: ReadonlySet<string>): boolean {
  // `waits` marks a motion whose clip was deleted.
  if (blk.waits) return false;
  const shown = hostedComp(owner);
  if (comps.has(comp ?? "") || comps.has(shown ?? "")) return true;
  return shown !== null && [...comps].some((id) => Project.compUses(shown, id));
}

/**
 * Returns a clip that shows the animated character. `owner` is the layer that has stored the motion until now. Other
 * parts of the same cut clip are preferred, then clips in the same composition.
 */
function clipFor({ owner, comp }: Motion, comps: ReadonlySet<string>): Layer | undefined {
  const clips = Project.allLayers().filter((layer) => comps.has(hostedComp(layer) ?? ""));
  return (
    clips.find((clip) => isPiece(clip, owner)) ??
    clips.find((clip) => Project.compIdOf(clip) === comp) ??
    clips[0]
  );
}

function moveMotion({ blk, mstr }: Motion, to: Layer, waits: boolean): void {
  const { waits: _, ...record } = blk;
  MotionBlocks.handOver(singleMotion({ mstr }, { ...record, ...(waits && { waits }) }), to);
}

/**
 * Returns the layer that stores the motion if no clip shows the animated character. This is usually the character's
 * main layer.
 */
function layerInCharacter({ owner }: Motion, moved: Moved): Layer {
  const [first, characterCompId] = [...moved][0]!;
  const { layers } = Project.getCompData(characterCompId)!;
  return (
    layers.find((layer) => isPiece(layer, owner)) ??
    layers.find((layer) => App.CharRig?.isFigure(layer)) ??
    first
  );
}

/**
 * Stores the motion on another layer if its present one (`owner`) was deleted or no longer shows the animated
 * character.
 */
function findOwner(motion: Motion, moved: Moved, isOwned: boolean): void {
  const { blk, owner, comp } = motion;
  const comps = new Set(moved.values());
  if (isOwned && isShownByOwner(motion, comps)) return;
  const wasInSameComp = comps.has(comp ?? "") && !blk.waits;
  const clip = wasInSameComp ? undefined : clipFor(motion, comps);
  if (isOwned && blk.waits && !clip) return;
  if (isOwned) dropBlocks(owner, (id) => id === blk.id);
  moveMotion(motion, clip ?? layerInCharacter(motion, moved), !clip && !wasInSameComp);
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
