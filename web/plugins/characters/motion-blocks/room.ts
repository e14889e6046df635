import type { Keyframe, Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { lengthen, successorOf } from "../../../model/project/lengthen";
import { hostedComp } from "../../../model/project/nesting";
import { frameFrom } from "../../../model/project/timing";
import { dragNumber } from "../../../ui/drag";

const NEAR = 1e-6;

type Keys = readonly { l: Layer; k: Keyframe }[];

/** How long everything was when the drag under way began, and in which clips the motion came to rest then. */
let before: { drag: number; putBack(): void; rested: Map<Layer, boolean> } | null = null;

function lengths(): () => void {
  const comps = Project.allComps().map(({ comp }) => ({ comp, duration: comp.duration }));
  const clips = Project.allLayers().map((layer) => ({ layer, dur: layer.dur }));
  return () => {
    for (const { comp, duration } of comps) comp.duration = duration;
    for (const { layer, dur } of clips) layer.dur = dur;
  };
}

/** When the last of the keyframes on each clip takes its turn. */
function endsOf(keys: Keys): Map<Layer, number> {
  const ends = new Map<Layer, number>();
  for (const { l, k } of keys) ends.set(l, Math.max(k.t, ends.get(l) ?? 0));
  return ends;
}

/**
 * Changes when the keyframes of motions take their turn. Clips in which they came to rest last until they do so again, or
 * until another takes over, and with them their compositions. A slider that was pushed too far and back leaves no longer
 * film behind.
 */
export function inRoom(blocks: readonly { owner: Layer; keys: Keys }[], change: () => void): void {
  const drag = dragNumber();
  const known = before?.drag === drag ? before : { drag, putBack: lengths(), rested: new Map() };
  before = drag ? known : null;
  known.putBack();
  const { rested } = known;
  const keys = blocks.flatMap((block) => block.keys);
  for (const [clip, end] of endsOf(keys)) {
    if (!rested.has(clip)) rested.set(clip, end <= Project.layerEnd(clip) + NEAR);
  }
  change();
  for (const [clip, last] of endsOf(keys)) {
    const compId = Project.compIdOf(clip);
    const fps = Project.getCompData(compId)?.comp.fps;
    const end = frameFrom(last, fps);
    if (!rested.get(clip) || end <= Project.layerEnd(clip)) continue;
    const host = blocks.find(({ owner }) => hostedComp(owner) === compId)?.owner;
    const until = Math.min(lengthen(compId, end, { host }), successorOf(clip)?.start ?? end);
    clip.dur = Math.max(clip.dur, frameFrom(until, fps) - clip.start);
  }
}
