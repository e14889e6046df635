import type { Keyframe, Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { lengthen, successorOf } from "../../../model/project/lengthen";
import { hostedComp } from "../../../model/project/nesting";
import { frameFrom } from "../../../model/project/timing";
import { dragNumber } from "../../../ui/drag";

const TIME_TOLERANCE_S = 1e-6;

type Keys = readonly { l: Layer; k: Keyframe }[];

/**
 * State at the beginning of the current drag: a function that restores all durations, and for each clip whether its
 * motion ended within the clip.
 */
let dragState: { drag: number; putBack(): void; rested: Map<Layer, boolean> } | null = null;

function rememberDurations(): () => void {
  const comps = Project.allComps().map(({ comp }) => ({ comp, duration: comp.duration }));
  const clips = Project.allLayers().map((layer) => ({ layer, dur: layer.dur }));
  return () => {
    for (const { comp, duration } of comps) comp.duration = duration;
    for (const { layer, dur } of clips) layer.dur = dur;
  };
}

/** Returns the time of the last keyframe on each clip. */
function lastKeyTimes(keys: Keys): Map<Layer, number> {
  const ends = new Map<Layer, number>();
  for (const { l, k } of keys) ends.set(l, Math.max(k.t, ends.get(l) ?? 0));
  return ends;
}

/**
 * Runs `change`, which moves keyframes of motions in time, and makes room for longer motions.
 *
 * Clips in which a motion ended before are extended until the motion ends again or the next clip begins. Their
 * compositions grow as well. During a drag, every step starts from the original durations, so that a slider pushed
 * too far and back leaves nothing longer.
 */
export function extendingClips(blocks: readonly { owner: Layer; keys: Keys }[], change: () => void): void {
  const drag = dragNumber();
  const known =
    dragState?.drag === drag ? dragState : { drag, putBack: rememberDurations(), rested: new Map() };
  dragState = drag ? known : null;
  known.putBack();
  const { rested } = known;
  const keys = blocks.flatMap((block) => block.keys);
  for (const [clip, end] of lastKeyTimes(keys)) {
    if (!rested.has(clip)) rested.set(clip, end <= Project.layerEnd(clip) + TIME_TOLERANCE_S);
  }
  change();
  for (const [clip, last] of lastKeyTimes(keys)) {
    const compId = Project.compIdOf(clip);
    const fps = Project.getCompData(compId)?.comp.fps;
    const end = frameFrom(last, fps);
    if (!rested.get(clip) || end <= Project.layerEnd(clip)) continue;
    const host = blocks.find(({ owner }) => hostedComp(owner) === compId)?.owner;
    const until = Math.min(lengthen(compId, end, { host }), successorOf(clip)?.start ?? end);
    clip.dur = Math.max(clip.dur, frameFrom(until, fps) - clip.start);
  }
}
