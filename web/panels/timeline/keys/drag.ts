import { App } from "../../../core/app";
import type { Keyframe, Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { valueOnFrame } from "../../../model/anim/moving";
import type { TimelineView } from "../api";
import { type DragPlan, dragEdit } from "../gestures/drag-edit";
import { pointerTime } from "../gestures/pointer";
import { KEY_REACH, keySnapTimes, nearest } from "../snap";
import { type DraggedKey, mergeKeys, pivotFor, retimed } from "./retime";

/** Horizontal pixels that the pointer must move before a drag begins. */
const DRAG_THRESHOLD = 3;

/** A dragged keyframe, with its layer and property. */
interface DraggedLayerKey extends DraggedKey {
  layer: Layer;
  prop: string;
}

function selectedKeys(): DraggedLayerKey[] {
  const selected = new Set(App.state.selectedKeys);
  const of = (layer: Layer, prop: string, list: Keyframe[]) =>
    list.filter(({ id }) => selected.has(id)).map((key) => ({ key, t: key.t, list, layer, prop }));
  return App.project.layers.flatMap((layer) =>
    Object.entries(layer.keys).flatMap(([prop, list]) => of(layer, prop, list)),
  );
}

/**
 * The dragged keyframes of one property as they were before the drag, and their indices in the list of all dragged
 * ones.
 */
interface Track extends Pick<DraggedLayerKey, "layer" | "prop"> {
  places: number[];
  before: Keyframe[];
}

function tracksOf(held: readonly DraggedLayerKey[]): Track[] {
  const tracks = new Map<Keyframe[], Track>();
  for (const [i, { key, list, layer, prop }] of held.entries()) {
    const track = tracks.get(list) ?? { layer, prop, places: [], before: [] };
    tracks.set(list, track);
    track.places.push(i);
    track.before.push({ ...key });
  }
  return [...tracks.values()];
}

/**
 * Dragging keyframes may have stretched the distances between them. `timeBefore` converts a time after the drag into
 * the matching time before the drag. `frameBefore` is the length of one frame in seconds, converted in the same way.
 */
function timesBeforeStretch(
  oldTimes: readonly number[],
  newTimes: readonly number[],
): { timeBefore(t: number): number; frameBefore: number } {
  const [oldStart, newStart] = [Math.min(...oldTimes), Math.min(...newTimes)];
  const newLength = Math.max(...newTimes) - newStart;
  const factor = newLength && (Math.max(...oldTimes) - oldStart) / newLength;
  return { timeBefore: (t) => oldStart + (t - newStart) * factor, frameBefore: util.timeOfFrame(1) * factor };
}

function planFor(
  tl: TimelineView,
  press: PointerEvent,
  held: DraggedLayerKey[],
  grabbed: DraggedLayerKey,
  scale: boolean,
): DragPlan {
  const times = held.map(({ t }) => t);
  const pivot = scale ? pivotFor(times, grabbed.t) : null;
  const targets = keySnapTimes(new Set(held.map(({ key }) => key.id)));
  const since = pointerTime(tl, press);
  const tracks = tracksOf(held);

  const moveKeysTo = (to: readonly number[]) => {
    const { timeBefore, frameBefore } = timesBeforeStretch(times, to);
    for (const { layer, prop, places, before } of tracks) {
      for (const [n, i] of places.entries()) {
        const v = to === times ? before[n]!.v : valueOnFrame(before, n, timeBefore(to[i]!), frameBefore);
        Object.assign(held[i]!.key, { t: to[i]!, v: Anim._copy(v) });
      }
      Anim.sorted(layer, prop);
    }
  };
  return {
    label: pivot === null ? "Dời keyframe" : "Co giãn thời gian keyframe",
    layer: grabbed.layer,
    step(event) {
      const wanted = grabbed.t + since(event);
      const hit = nearest(targets, [wanted], KEY_REACH / tl.pps);
      moveKeysTo(retimed(times, grabbed.t, util.snapTime(hit?.t ?? wanted), pivot));
      return { guide: null };
    },
    note: () => util.fmtT(grabbed.key.t),
    revert: () => moveKeysTo(times),
    drop: () => mergeKeys(held),
  };
}

/** Drags the selected keyframes. With `scale`, their timing is stretched instead of moved. */
export function startKeyDrag(
  tl: TimelineView,
  press: PointerEvent,
  keyId: string,
  scale: boolean,
  click?: () => void,
): void {
  const held = selectedKeys();
  const grabbed = held.find(({ key }) => key.id === keyId);
  if (!grabbed) return;
  tl.api.schedule();
  dragEdit(tl, press, {
    begins: (dx) => Math.abs(dx) >= DRAG_THRESHOLD,
    plan: () => planFor(tl, press, held, grabbed, scale),
    click,
  });
}
