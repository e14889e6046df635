import type { Keyframe, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { hasPicture } from "../../../model/layer";
import { Project } from "../../../model/project/api";
import { extendFigure } from "../../../model/project/figure-span";
import { lengthen, successorOf } from "../../../model/project/lengthen";
import { hostedComp } from "../../../model/project/nesting";
import { ceilToFrame } from "../../../model/project/timing";
import { dragNumber } from "../../../ui/drag";

const TIME_TOLERANCE_S = 1e-6;

type Keys = readonly { l: Layer; k: Keyframe }[];

interface DragState {
  drag: number;
  /** Restores the durations of all clips and compositions. */
  restoreDurations(): void;
  /**
   * For each clip: whether all keyframes of its motion lay within the clip when the drag began. Only these clips are
   * extended if the drag moves keyframes beyond their end.
   */
  containedItsKeys: Map<Layer, boolean>;
}

/** State at the beginning of the current drag; null outside of a drag. */
let dragState: DragState | null = null;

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
  for (const { l: layer, k: key } of keys) ends.set(layer, Math.max(key.t, ends.get(layer) ?? 0));
  return ends;
}

/**
 * Returns the state of the clips at the beginning of the current drag, or their present state if there is no drag.
 * `restoreDurations` gives the clips the durations of that time. `containedItsKeys` tells which clips contained all
 * their keyframes.
 */
function stateAtStart(): DragState {
  const drag = dragNumber();
  const state =
    dragState?.drag === drag
      ? dragState
      : { drag, restoreDurations: rememberDurations(), containedItsKeys: new Map() };
  dragState = drag ? state : null;
  return state;
}

/**
 * Extends the clip, and the layers that are attached to it, until `time` or until the next clip begins. Makes the
 * clip's composition long enough.
 */
function extendClip(clip: Layer, time: number, owners: readonly Layer[]): void {
  const compId = Project.compIdOf(clip);
  const fps = Project.getCompData(compId)?.comp.fps;
  const end = ceilToFrame(time, fps);
  const clipEnd = Project.layerEnd(clip);
  // A clip without a picture of its own, such as a skeleton, is always extended: it may be long enough itself, but the
  // pictures on its bones may end earlier.
  if (!compId || (end <= clipEnd && hasPicture(clip))) return;
  const host = owners.find((owner) => hostedComp(owner) === compId);
  const until = Math.min(lengthen(compId, end, { host }), successorOf(clip)?.start ?? end);
  const from = Math.min(clipEnd, until) - util.timeOfFrame(1, fps);
  Project.withComp(compId, () => extendFigure([clip], from, until));
}

/**
 * Runs `change`, which moves keyframes to later times, for example because the user slows down a motion. If a clip
 * contained all its keyframes before, it is then extended until it contains them again.
 *
 * During a drag, every step starts from the original durations. Otherwise clips would stay too long after the user
 * has dragged a slider too far and back.
 */
export function extendingClips(blocks: readonly { owner: Layer; keys: Keys }[], change: () => void): void {
  const { restoreDurations, containedItsKeys } = stateAtStart();
  restoreDurations();
  const keys = blocks.flatMap((block) => block.keys);
  for (const [clip, end] of lastKeyTimes(keys)) {
    if (!containedItsKeys.has(clip))
      containedItsKeys.set(clip, end <= Project.layerEnd(clip) + TIME_TOLERANCE_S);
  }
  change();
  const owners = blocks.map(({ owner }) => owner);
  for (const [clip, end] of lastKeyTimes(keys)) if (containedItsKeys.get(clip)) extendClip(clip, end, owners);
}
