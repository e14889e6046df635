import type { Keyframe, Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { lengthen } from "../../../model/project/lengthen";
import { hostedComp } from "../../../model/project/nesting";
import { frameFrom } from "../../../model/project/timing";
import { dragNumber } from "../../../ui/drag";

const NEAR = 1e-6;

/** How long everything was when the drag under way began, and the clips in which the motion came to rest then. */
let before: { drag: number; putBack(): void; rested: readonly Layer[] } | null = null;

function lengths(): () => void {
  const comps = Project.allComps().map(({ comp }) => ({ comp, duration: comp.duration }));
  const clips = Project.allLayers().map((layer) => ({ layer, dur: layer.dur }));
  return () => {
    for (const { comp, duration } of comps) comp.duration = duration;
    for (const { layer, dur } of clips) layer.dur = dur;
  };
}

/** When the last of the keyframes on each clip takes its turn. */
function endsOf(keys: readonly { l: Layer; k: Keyframe }[]): Map<Layer, number> {
  const ends = new Map<Layer, number>();
  for (const { l, k } of keys) ends.set(l, Math.max(k.t, ends.get(l) ?? 0));
  return ends;
}

const restedIn = (keys: readonly { l: Layer; k: Keyframe }[]): Layer[] =>
  [...endsOf(keys)].flatMap(([clip, end]) => (end <= clip.start + clip.dur + NEAR ? clip : []));

/**
 * Changes when the keyframes of a motion take their turn. Clips in which it came to rest last until it does so again, and
 * with them their compositions. A slider that was pushed too far and back leaves no longer film behind.
 */
export function inRoom(owner: Layer, keys: readonly { l: Layer; k: Keyframe }[], change: () => void): void {
  const drag = dragNumber();
  if (!drag || before?.drag !== drag)
    before = drag ? { drag, putBack: lengths(), rested: restedIn(keys) } : null;
  before?.putBack();
  const rested = before?.rested ?? restedIn(keys);
  change();
  const ends = endsOf(keys);
  for (const clip of rested) {
    const compId = Project.compIdOf(clip);
    const end = frameFrom(ends.get(clip)!, Project.getCompData(compId)?.comp.fps);
    if (end <= clip.start + clip.dur) continue;
    clip.dur = end - clip.start;
    lengthen(compId, end, { host: hostedComp(owner) === compId ? owner : null });
  }
}
