/**
 * Finds the clip and the time that a tool or command must change. Users expect changes to affect what they see at the
 * playhead, and this may be another clip than the selected one.
 */

import { App } from "../core/app";
import type { Layer } from "../core/records";
import { util } from "../core/util";
import { isTypingNow } from "../ui/typing";
import { Inplace } from "./inplace/api";
import { isPiece, pieceAt, piecesOf } from "./pieces";
import { Project } from "./project/api";
import { isFlat } from "./project/standing";
import { Tracks } from "./tracks/api";

/** Times that differ by less than this many seconds are equal. The difference comes from rounding. */
const ROUNDING = 1e-6;

/** Whether the time `t` lies within the clip. */
export const isShown = ({ start, dur }: Layer, t: number): boolean =>
  start - ROUNDING <= t && t < start + dur - ROUNDING;

/**
 * Returns the clip that the user sees instead of `layer` at time `t`: the layer itself, another piece of the same cut
 * clip, or another clip of its timeline row. Returns null if there is none.
 *
 * After a cut, and in an animation that is drawn frame by frame, the selection stays on one clip of the row while the
 * user steps to another one. Tools must change the clip that the user sees.
 */
export function shownClip(layer: Layer, t = App.state.time): Layer | null {
  if (isShown(layer, t)) return layer;
  const piece = pieceAt(layer, t);
  if (isShown(piece, t)) return piece;
  const clip = layer.row ? Tracks.activeClip(layer.row, t) : null;
  return clip && isShown(clip, t) ? clip : null;
}

/** Returns the first and the last frame at which the clip is shown, as frame numbers. */
function framesOf(clip: Layer): [first: number, last: number] {
  const first = util.frameOf(clip.start);
  return [first, Math.max(first, util.frameOf(Project.layerEnd(clip)) - 1)];
}

/**
 * Returns `t` (default: the playhead's time) if one of the clips is visible at this time, otherwise the nearest time at
 * which one of them is. Use this time to read or change a clip's values, such as its position: at times when the clip
 * isn't visible, they mean nothing.
 */
export function momentOf(clips: Layer | readonly Layer[], t = App.state.time): number {
  const all = [clips].flat();
  if (!all.length || all.some((clip) => isShown(clip, t))) return t;
  const times = all.flatMap(framesOf).map((frame) => util.timeOfFrame(frame));
  return times.reduce((nearest, time) => (Math.abs(time - t) < Math.abs(nearest - t) ? time : nearest));
}

/** Returns the layers that are visible at the playhead and moved by `carrier`, directly or through other layers. */
function visibleOn(carrier: Layer): Layer[] {
  const { time } = App.state;
  const { carriersOf } = App.Renderer;
  const visible = App.project.layers.filter((layer) => isShown(layer, time));
  return visible.filter((layer) => carriersOf(layer, time).some((one) => isPiece(one, carrier)));
}

/**
 * Returns the times of all frames at which one of the clips is visible: first those from `t` on, then the earlier ones,
 * beginning with the latest.
 */
function frameTimesAround(clips: readonly Layer[], t: number): number[] {
  const frames = new Set<number>();
  for (const [first, last] of clips.map(framesOf))
    for (let frame = first; frame <= last; frame++) frames.add(frame);
  const times = [...frames].sort((a, b) => a - b).map((frame) => util.timeOfFrame(frame));
  return [...times.filter((time) => time >= t), ...times.filter((time) => time < t).reverse()];
}

/**
 * Call this before a layer gets another parent or bone. The layer's picture can be kept exactly in place at only one
 * time, which this function returns: the playhead's time, or the nearest time at which the layer or something attached
 * to it is visible. Avoids times at which a parent is scaled to zero, because no position can be computed then.
 */
export function placeMoment(child: Layer, parent: Layer | null = null): number {
  const { parentMatrix, childMatrix } = App.Renderer;
  const pieces = [child, ...piecesOf(child)];
  const isSeen = pieces.some((clip) => isShown(clip, App.state.time));
  const clips = isSeen ? pieces : [...pieces, ...visibleOn(child)];
  const nearestTime = momentOf(clips);
  const matricesAt = (t: number) => [parentMatrix(child, t), ...(parent ? [childMatrix(parent, t)] : [])];
  const hasComputablePosition = (t: number) => !matricesAt(t).some(isFlat);
  if (hasComputablePosition(nearestTime)) return nearestTime;
  const standsStill = (t: number) =>
    hasComputablePosition(t) && String(matricesAt(t)) === String(matricesAt(t + util.timeOfFrame(1)));
  const all = frameTimesAround(clips, nearestTime);
  return all.find(standsStill) ?? all.find(hasComputablePosition) ?? nearestTime;
}

/**
 * Where the results of slow work are added, such as the import of dropped files: the composition that was open when the
 * user started the work, and the playhead's time. The user may have opened another composition since then.
 */
export interface Destination {
  readonly compId: string;
  readonly time: number;
  /** Whether the project is still open and still contains the composition. */
  exists(): boolean;
  /**
   * Runs `work` as one undo step, as if the composition were still open and the playhead still at its old time. Doesn't
   * change the selection if the user has opened another composition or is typing. If it changed while the user is
   * typing, the text field would disappear, and the next letters would run shortcuts. Returns null if the composition
   * no longer exists.
   */
  edit<T>(label: string, work: () => T): T | null;
}

/**
 * Runs `work` as if the composition `compId` were open and the playhead were at `time`. Afterwards, the composition
 * that the user sees is open again.
 */
function runInComp<T>(compId: string, time: number, work: () => T): T {
  const { state, project } = App;
  const isOpen = project.openId === compId;
  try {
    return Inplace._run(compId, time, isOpen ? Inplace.st : null, work) as T;
  } finally {
    // `work` may have emitted events, after which panels show the composition `compId`. This event makes them show the
    // open composition again.
    if (!isOpen || !state.playing) App.emit("comp:changed");
  }
}

/**
 * Returns the open composition and the playhead's time, as the place for something that is ready only later, such as an
 * imported file. Call this at once when the user presses, drops or chooses something, and use the result after every
 * `await`: the user may have opened something else meanwhile.
 */
export function currentDestination(): Destination {
  const { mark, openId: compId } = App.project;
  const { time } = App.state;
  const exists = () => App.project.mark === mark && App.project.comps.has(compId);
  const runInDestination = <T>(label: string, work: () => T): T => {
    const isOpen = App.project.openId === compId;
    if (isOpen && App.state.time === time) return work();
    // At the end of each edit, rules such as "clips of a row don't overlap" are applied to the open composition. If the
    // changed composition isn't open, `runInComp` opens it for a moment. So the edit must end within this call.
    return runInComp(compId, time, isOpen ? work : () => App.edit(label, work));
  };
  return {
    compId,
    time,
    exists,
    edit(label, work) {
      if (!exists()) return null;
      const keepsSelection = App.project.openId !== compId || isTypingNow();
      const edit = () => runInDestination(label, work);
      return App.edit(label, () => (keepsSelection ? App.keepSelection(edit) : edit()));
    },
  };
}
