import { App } from "../core/app";
import type { Layer, LayerRuntime } from "../core/records";
import { Engine } from "../engine/playback/api";
import { History } from "../model/history/api";
import { Inplace } from "../model/inplace/api";
import { Project } from "../model/project/api";
import { type Place, walkWithin } from "../model/project/within";
import { findShowable } from "../model/ref-users";

export interface ExpectedLayer {
  rt: LayerRuntime;
  /** Time in seconds until the layer is visible; 0 if it is visible now. */
  seconds: number;
  /** Missing for a deleted layer, which undo or redo can bring back. */
  layer?: Layer;
}

/**
 * Smallest value of `ExpectedLayer.seconds` for a layer that isn't visible yet. The value 0 stands for a layer that is
 * visible now.
 */
const MIN_SECONDS_IF_HIDDEN = 0.001;

/**
 * Returns the time in seconds until the playhead reaches the layer. `duration`: length of the displayed composition.
 */
function secondsUntil({ start, dur }: Layer, t: number, duration: number): number {
  if (t < start) return start - t;
  const secondsSinceEnd = t - start - dur;
  if (secondsSinceEnd < 0) return 0;
  // The layer has ended. Playback shows the layer again only after the playhead has reached the end of the
  // composition and starts from the beginning. While paused, the user may also step back to the layer.
  const afterEnd = duration + start - t;
  return Math.max(
    MIN_SECONDS_IF_HIDDEN,
    Engine.playing || Engine.exporting ? afterEnd : Math.min(secondsSinceEnd, afterEnd),
  );
}

/**
 * For layers that show one of several pictures: how many seconds ahead their pictures are looked up, and in which
 * steps.
 */
const LOOK_AHEAD = { seconds: 2, step: 1 / 12 };

/**
 * Returns when a layer that shows one picture at a time, such as mouth shapes, will show each of its pictures, in
 * seconds from now. Returns null if the layer isn't of this kind.
 */
function switchedPictures({ layer, t }: NonNullable<Place["above"]>): Map<Layer, number> | null {
  const shownInside = App.layerType(layer)?.shownInside;
  if (!shownInside) return null;
  const waits = new Map<Layer, number>();
  for (let wait = 0; wait < LOOK_AHEAD.seconds; wait += LOOK_AHEAD.step) {
    const shown = shownInside(layer, Math.max(t, layer.start) + wait);
    if (shown && !waits.has(shown)) waits.set(shown, wait);
  }
  return waits;
}

/** Yields the runtime data of deleted layers, which undo or redo can bring back. */
function* removedRuntimes(): Generator<LayerRuntime> {
  for (const { before, _bytes } of History.undoStack) if (before && _bytes) yield* before.runtimes();
  for (const { after } of History.redoStack) if (after) yield* after.runtimes();
}

/**
 * Returns all layers for which `isWanted` returns true, beginning with those that are visible now or will be soon.
 * Layers outside the displayed composition come last.
 */
export function expectedLayers(isWanted: (rt: LayerRuntime, layer?: Layer) => boolean): ExpectedLayer[] {
  const found = new Map<LayerRuntime, ExpectedLayer>();
  const addIfSooner = (rt: LayerRuntime, seconds: number, layer?: Layer) => {
    const known = found.get(rt);
    if (isWanted(rt, layer) && (!known || seconds < known.seconds)) found.set(rt, { rt, seconds, layer });
  };
  const { layers, comp } = Inplace.hostData();
  const switchTimes = new Map<Place["above"], Map<Layer, number> | null>();
  const showableTests = new Map<Place["layers"], (layer: Layer) => boolean>();
  walkWithin(
    { layers, t: Inplace.hostTime() },
    0,
    (layer, { t, above, layers: all }, secondsUntilHost: number) => {
      if (above && !switchTimes.has(above)) switchTimes.set(above, switchedPictures(above));
      const pictures = above && switchTimes.get(above);
      const secondsUntilLayer = pictures
        ? (pictures.get(layer) ?? comp.duration)
        : secondsUntil(layer, t, comp.duration);
      if (!showableTests.has(all)) showableTests.set(all, findShowable(all));
      // A layer in a nested composition becomes visible only when the layer that shows this composition is visible too.
      // So the longer of both times counts.
      const seconds = Math.max(
        secondsUntilHost,
        showableTests.get(all)!(layer) ? secondsUntilLayer : comp.duration,
      );
      addIfSooner(layer.rt, seconds, layer);
      return seconds;
    },
  );
  for (const layer of Project.allLayers()) addIfSooner(layer.rt, Number.POSITIVE_INFINITY, layer);
  if (!Engine.playing) for (const rt of removedRuntimes()) addIfSooner(rt, Number.POSITIVE_INFINITY);
  return [...found.values()].sort((a, b) => a.seconds - b.seconds);
}

export const expectedDrawings = (): ExpectedLayer[] =>
  expectedLayers((rt, layer) => (layer ? layer.type === "drawing" : "canvas" in rt));
