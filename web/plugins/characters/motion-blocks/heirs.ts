import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { commitWorks } from "../../../model/history/api";
import { isPiece } from "../../../model/pieces";
import { Project } from "../../../model/project/api";
import { hostedComp } from "../../../model/project/nesting";
import { type MotionBlock, MotionBlocks } from "../motion-blocks-api";
import { dropBlocks, ownPart } from "./blocks";

/** A motion and who had it; by the end of an edit the owner may be gone, or show something else. */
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

/** What a motion moves, and in which composition each of the layers stands. */
type Moved = ReadonlyMap<Layer, string>;

function movedBy(): Map<string, Map<Layer, string>> {
  const found = new Map<string, Map<Layer, string>>();
  for (const { id, layers } of Project.allComps()) {
    for (const layer of layers) {
      for (const list of Object.values(layer.keys)) {
        // Asked at each edit, and keyframes of one motion stand together.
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

/** The layer shows the motion, or stands beside what moves. */
function has({ owner, comp, blk }: Motion, comps: ReadonlySet<string>): boolean {
  if (blk.waits) return false;
  const shown = hostedComp(owner);
  if (comps.has(comp ?? "") || comps.has(shown ?? "")) return true;
  return shown !== null && [...comps].some((id) => Project.compUses(shown, id));
}

/** A clip that still shows the motion, rather a piece of the one that had it, or one beside it. */
function clipFor({ owner, comp }: Motion, comps: ReadonlySet<string>): Layer | undefined {
  const clips = Project.allLayers().filter((layer) => comps.has(hostedComp(layer) ?? ""));
  return (
    clips.find((clip) => isPiece(clip, owner)) ??
    clips.find((clip) => Project.compIdOf(clip) === comp) ??
    clips[0]
  );
}

function give({ blk, mstr }: Motion, to: Layer, waits: boolean): void {
  const { waits: _, ...record } = blk;
  MotionBlocks.handOver(ownPart({ mstr }, { ...record, ...(waits && { waits }) }), to);
}

/** The figure that moves, in its own composition. */
function figureOf({ owner }: Motion, moved: Moved): Layer {
  const [first, home] = [...moved][0]!;
  const { layers } = Project.getCompData(home)!;
  return (
    layers.find((layer) => isPiece(layer, owner)) ??
    layers.find((layer) => App.CharRig?.isFigure(layer)) ??
    first
  );
}

/** Finds a new owner for the motion unless it has one. */
function settle(motion: Motion, moved: Moved, isOwned: boolean): void {
  const { blk, owner, comp } = motion;
  const comps = new Set(moved.values());
  if (isOwned && has(motion, comps)) return;
  const stoodBeside = comps.has(comp ?? "") && !blk.waits;
  const clip = stoodBeside ? undefined : clipFor(motion, comps);
  if (isOwned && blk.waits && !clip) return;
  if (isOwned) dropBlocks(owner, (id) => id === blk.id);
  give(motion, clip ?? figureOf(motion, moved), !clip && !stoodBeside);
}

/**
 * Who shows a character is deleted, cut out or exchanged, and its motions play on: they pass to a clip that still shows
 * them. Those whose keyframes have all gone, one by one or under another motion, have nothing left to show.
 */
commitWorks.add({
  id: "motions",
  order: 97,
  begin: motions,
  run(before: readonly Motion[]) {
    const now = motions();
    if (!now.length && !before.length) return;
    const moved = movedBy();
    const owned = new Set(now.map(({ blk }) => blk.id));
    for (const { owner, blk } of now) if (!moved.has(blk.id)) dropBlocks(owner, (id) => id === blk.id);
    for (const motion of [...now, ...before.filter(({ blk }) => !owned.has(blk.id))]) {
      const layers = moved.get(motion.blk.id);
      if (layers) settle(motion, layers, owned.has(motion.blk.id));
    }
  },
});
