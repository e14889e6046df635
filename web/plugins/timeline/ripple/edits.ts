import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { Project } from "../../../model/project/api";
import { canTrimAt } from "../../../model/project/timing";
import { Tracks } from "../../../model/tracks/api";
import type { RippleApi } from "../../../model/tracks/ripple";
import { shiftFrom, stepLeader } from "../../../model/tracks/shift";
import { UI } from "../../../ui/api";
import { Ripple } from "../ripple-api";

/**
 * A clip that will be shortened by `seconds` at its beginning or end. `end` is the time at which the clip ends before
 * it is shortened.
 */
interface Cut {
  layer: Layer;
  end: number;
  seconds: number;
}

function cutOf(layer: Layer, t: number, side: "in" | "out"): Cut | null {
  const end = Project.layerEnd(layer);
  return canTrimAt(layer, t, side)
    ? { layer, end, seconds: side === "in" ? t - layer.start : end - t }
    : null;
}

/**
 * Removes the beginning ("in") or the end ("out") of a clip's content. The clip's start on the timeline doesn't
 * change, so without its beginning, the rest of the content and its keyframes move to the left.
 */
function shorten(layer: Layer, seconds: number, side: "in" | "out"): void {
  if (seconds <= Tracks.EPS) return;
  layer.dur = util.exactTime(layer.dur - seconds);
  if (side === "out") layer.fadeOut = 0;
  else {
    layer.srcOffset = util.exactTime(layer.srcOffset + seconds * App.clipSpeed(layer));
    layer.fadeIn = 0;
    Anim.shiftKeys(layer, -seconds);
  }
}

/**
 * Shortens several clips at the same time. All clips that come later on the timeline move to the left, so that no
 * gaps remain.
 *
 * Returns the id of a row whose clips couldn't move far enough, or null.
 */
function trimTogether(clips: Cut[], side: "in" | "out"): string | null {
  const exclude = clips.map(({ layer }) => layer.id);
  /** Seconds by which later clips have moved to the left so far. */
  let movedSeconds = 0;
  let blockingRowId: string | null = null;
  for (const [i, { layer, end, seconds }] of clips.sort((a, b) => a.end - b.end).entries()) {
    // All later clips move by the same time. Some of them are going to be shortened too, so move only by the smallest
    // time that this clip or one of them loses. Otherwise clips would overlap.
    const wantedShift = Math.min(...clips.slice(i).map((clip) => clip.seconds));
    const shortened = side === "in" ? layer : undefined;
    const context = Ripple.prepare(layer, end - movedSeconds, { exclude, shortened })!;
    const shift = Math.max(movedSeconds - wantedShift, context.minDelta);
    context.apply(shift);
    movedSeconds -= shift;
    if (wantedShift - movedSeconds > Tracks.EPS) blockingRowId = context.heldBy;
    shorten(layer, seconds - (wantedShift - movedSeconds), side);
  }
  return blockingRowId;
}

function tellHeld(rowId: string): void {
  const row = Tracks.rowById(rowId);
  if (!row) return;
  UI.toast(
    `Hàng "${Tracks.rowName(row)}" giữ lại: các clip ở đó nối liền nhau qua chỗ cắt nên không dồn lại được. Hãy khóa hàng đó hoặc đổi chế độ Ripple.`,
    "warn",
  );
}

interface Stretch {
  start: number;
  end: number;
  rowId: string;
}

/**
 * Returns the times that the clips take up. `joins`: whether times that overlap on different rows are merged. This is
 * right if the clips of all rows are going to move together.
 */
function occupiedTimes(clips: readonly Layer[], joins: boolean): Stretch[] {
  const all = clips.map((clip) => ({ start: clip.start, end: Project.layerEnd(clip), rowId: clip.row! }));
  const stretches: Stretch[] = [];
  for (const one of all.sort((a, b) => a.start - b.start)) {
    const last = stretches.at(-1);
    if (joins && last && one.start <= last.end + Tracks.EPS) last.end = Math.max(last.end, one.end);
    else stretches.push(one);
  }
  return stretches;
}

export const edits = {
  rowLocked: (rowId) => Tracks.clipsOf(rowId).some(({ locked }) => locked),

  prepare(layer, t, { mode: forced, rowId = layer?.row, exclude = [], shortened } = {}) {
    const mode = forced ?? Ripple.editMode();
    if (!mode) return null;
    const edited = layer ? [...exclude, layer.id] : exclude;
    const shift = shiftFrom(t, { rowId, allRows: mode === 2, exclude: edited, shortened });
    return { ...shift, closeOnly: forced === undefined && Ripple.closeOnly() };
  },

  trimAt: (layer, t, side) => !Ripple.trimAllAt([layer], t, side).length,

  trimAllAt(layers, t, side) {
    const mode = Ripple.editMode();
    if (!mode) return [...layers];
    const free = layers.filter(({ locked }) => !locked);
    const cuts = free.map((layer) => cutOf(layer, t, side)).filter((cut) => cut !== null);
    const groups = mode === 2 ? [cuts] : cuts.map((cut) => [cut]);
    const held = groups.map((group) => trimTogether(group, side)).find(Boolean);
    if (held) tellHeld(held);
    return layers.filter(({ locked }) => locked);
  },

  rippleDelete(ids) {
    const mode = Ripple.editMode();
    if (!mode) return false;
    const removedIds = new Set(ids);
    const free = App.project.layers.filter(({ id, locked }) => removedIds.has(id) && !locked);
    const times = occupiedTimes(free, mode === 2);
    const { EPS } = Tracks;
    const isInside = (clip: Layer) =>
      times.some(({ start, end }) => clip.start > start - EPS && Project.layerEnd(clip) < end + EPS);
    // In mode 2, the removed time disappears from all rows. If a sound is removed, also remove the layers that store
    // its loudness (`stepLeader` returns their sound). If these layers were cut, only remove their pieces within the
    // removed time.
    const isRemoved = (clip: Layer) =>
      !clip.locked && removedIds.has(stepLeader(clip)?.id ?? "") && isInside(clip);
    const loudnessLayers = mode === 2 ? App.project.layers.filter(isRemoved) : [];
    const removed = [...ids, ...loudnessLayers.map(({ id }) => id)];
    for (const { start, end, rowId } of times.reverse()) {
      const context = Ripple.prepare(null, end, { rowId, exclude: removed })!;
      context.apply(Math.max(start - end, context.minDelta));
    }
    Project.removeLayers(removed);
    return true;
  },
} satisfies Partial<RippleApi>;
