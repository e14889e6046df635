import { App } from "../../core/app";
import type { CompData, Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { unknownLayersIn } from "../comp";
import { commitWorks } from "../history/api";
import { dropInvalid } from "../mend";
import { isCounterpart } from "../pieces";
import { namedBy } from "../refs";
import { documentUpgrades, Project } from "./api";
import { compsInReach, compsNeededBy, hostedComp } from "./nesting";
import { offsetAt } from "./timing";

declare module "../../core/records" {
  interface Composition {
    /**
     * Set if a clip that shows this composition was cut. The composition then only contains what lies between the times
     * `from` and `to`. `duration` is its duration before the cut.
     *
     * `whole` is the id of a hidden copy of the composition from before the cut. If the clip is made longer again, the
     * layers that the cut has removed are restored from this copy. Missing if the cut has removed no layers.
     */
    cut?: { from?: number; to?: number; duration: number; whole?: string };
  }
  interface Layer {
    /** Start, end and fades of the layer before it was shortened together with its composition. */
    uncut?: { start?: number; fadeIn?: number; end?: number; fadeOut?: number };
  }
}

export const TOLERANCE = 1e-3;

/**
 * When a composition is cut at a time, a layer that reaches across this time by less than this many seconds isn't
 * cut.
 */
export const MIN_OVERLAP_SECONDS = 1e-6;

export interface Span {
  from: number;
  to: number;
}

/**
 * Returns the start and end of the part of the composition that is left after cuts. Infinite where nothing was cut
 * off.
 */
export const limitsOf = ({ cut }: Composition): Span => ({
  from: cut?.from ?? Number.NEGATIVE_INFINITY,
  to: cut?.to ?? Number.POSITIVE_INFINITY,
});

/** Returns the composition's duration before a cut took its end. */
export const durationBeforeCut = ({ cut, duration }: Composition): number =>
  cut?.to === undefined ? duration : cut.duration;

export const isSeen = (layer: Layer, { from, to }: Span): boolean =>
  layer.start < to - MIN_OVERLAP_SECONDS && Project.layerEnd(layer) > from + MIN_OVERLAP_SECONDS;

/** Returns the layers that are seen in a span of time, and all that they need, for example as parent or matte. */
export function neededIn(layers: readonly Layer[], span: Span): Set<Layer> {
  const needed = new Set(layers.filter((layer) => isSeen(layer, span)));
  for (const layer of needed) {
    const ids = namedBy(layer, "layer");
    for (const other of layers) if (ids.has(other.id)) needed.add(other);
  }
  return needed;
}

/**
 * In a damaged file, a composition that users can see may be marked as hidden. Removes such marks, because undo expects
 * that nobody edits hidden compositions.
 */
function unhideShown(comps: readonly CompData[]): void {
  const shown = new Set(comps.filter(({ comp }) => !comp.hidden || comp.id === App.project.rootId));
  for (const { comp, layers } of shown) {
    delete comp.hidden;
    const inside = new Set(layers.map(hostedComp));
    for (const data of comps) if (inside.has(data.comp.id)) shown.add(data);
  }
}

/**
 * `cut` tells which part of a composition a cut has kept, and `uncut` where a layer started and ended before the cut.
 * Damaged files may contain anything in these fields, so removes what can't be used.
 */
documentUpgrades.add({
  id: "cuts",
  run(comps) {
    unhideShown(comps);
    for (const { comp, layers } of comps) {
      dropInvalid(comp, { cut: {} });
      dropInvalid(comp.cut ?? {}, { from: 0, to: 0, duration: 0, whole: "" });
      for (const layer of layers) {
        dropInvalid(layer, { uncut: {} });
        dropInvalid(layer.uncut ?? {}, { start: 0, fadeIn: 0, end: 0, fadeOut: 0 });
      }
    }
  },
});

/**
 * Returns a copy of the field `uncut`, which contains the layer's times before a cut. A new layer that is made from
 * this one needs the field too, to become as long as before when the user moves the cut.
 */
export const growthOf = ({ uncut }: Layer): Pick<Layer, "uncut"> => (uncut ? { uncut: { ...uncut } } : {});

/** Whether a cut through the layer's composition has cut off the end of the layer. */
export function endsAtCut(layer: Layer, comp: Composition): boolean {
  const { to } = limitsOf(comp);
  return Math.abs(Project.layerEnd(layer) - to) < TOLERANCE && (layer.uncut?.end ?? to) > to + TOLERANCE;
}

/** Whether a cut through the layer's composition has cut off the beginning of the layer. */
export function beginsAtCut(layer: Layer, comp: Composition): boolean {
  const { from } = limitsOf(comp);
  return Math.abs(layer.start - from) < TOLERANCE && (layer.uncut?.start ?? from) < from - TOLERANCE;
}

/** Shortens a layer whose composition is being cut, so that it ends at the cut (`to`). */
export function cutEnd(layer: Layer, comp: Composition, to: number): void {
  if (!endsAtCut(layer, comp))
    layer.uncut = { ...layer.uncut, end: Project.layerEnd(layer), fadeOut: layer.fadeOut };
  layer.dur = util.exactTime(to - layer.start, comp.fps);
  layer.fadeOut = 0;
}

/** Changes the time at which a layer begins. Its end and what it shows at each time stay the same. */
export function moveStart(layer: Layer, start: number, fps: number): void {
  layer.dur = util.exactTime(Project.layerEnd(layer) - start, fps);
  layer.srcOffset = offsetAt(layer, start, fps);
  layer.start = start;
}

/** Shortens a layer whose composition is being cut, so that it begins at the cut (`from`). */
export function cutStart(layer: Layer, comp: Composition, from: number): void {
  if (!beginsAtCut(layer, comp)) layer.uncut = { ...layer.uncut, start: layer.start, fadeIn: layer.fadeIn };
  moveStart(layer, from, comp.fps);
  layer.fadeIn = 0;
}

/**
 * The layer's composition is being cut at the time `cut`. If the layer already begins or ends exactly there, for example
 * because the user has cut the layer itself at this time, it keeps this start or end when the composition is extended.
 */
export function keepOwnEdge(layer: Layer, comp: Composition, cut: number): void {
  if (!layer.uncut) return;
  const { start, fadeIn, end, fadeOut } = layer.uncut;
  const isOwnStart = Math.abs(layer.start - cut) < TOLERANCE && !beginsAtCut(layer, comp);
  const isOwnEnd = Math.abs(Project.layerEnd(layer) - cut) < TOLERANCE && !endsAtCut(layer, comp);
  if (isOwnStart) layer.uncut = { end, fadeOut };
  if (isOwnEnd) layer.uncut = { start, fadeIn };
}

/** Extends a layer that a cut has shortened, so that it lasts until `to`, but not longer than it did before the cut. */
export function growEnd(layer: Layer, fps: number, to: number): void {
  const { end = to, fadeOut = 0 } = layer.uncut!;
  layer.dur = util.exactTime(Math.min(to, end) - layer.start, fps);
  if (to >= end) layer.fadeOut = fadeOut;
}

/** Extends a layer that a cut has shortened, so that it begins at `from`, but not earlier than it did before the cut. */
export function growStart(layer: Layer, fps: number, from: number): void {
  const { start = from, fadeIn = 0 } = layer.uncut!;
  moveStart(layer, Math.max(from, start), fps);
  if (from <= start) layer.fadeIn = fadeIn;
}

/**
 * When a clip is cut, the nested composition that it shows is cut too, which shortens layers. Gives such a layer its
 * old length again.
 */
export function makeWhole(layer: Layer, comp: Composition): void {
  if (endsAtCut(layer, comp)) growEnd(layer, comp.fps, Number.POSITIVE_INFINITY);
  if (beginsAtCut(layer, comp)) growStart(layer, comp.fps, Number.NEGATIVE_INFINITY);
}

/**
 * Returns the layer that corresponds to `layer` in another copy of its composition. If a clip was cut inside the
 * composition, several parts correspond to it. Then returns the part that is shown at the same time, if there is one.
 */
export function counterpartIn(layers: readonly Layer[], layer: Layer): Layer | undefined {
  const all = layers.filter((one) => isCounterpart(one, layer));
  return all.find((one) => isSeen(one, { from: layer.start, to: Project.layerEnd(layer) })) ?? all[0];
}

/**
 * `users` are all layers that use a composition or a media item, which the user wants to delete. If these layers can't
 * be found because they only lie in hidden copies of cut compositions, returns a message with the name of a cut clip
 * that needs such a copy. If no clip shows the cut composition any more, the message contains the composition's name.
 *
 * `used`: what the user wants to delete, in Vietnamese.
 */
export function neededByCut(users: readonly Layer[], used: string): string | null {
  const homes = Project.storedComps().filter(({ comp, layers }) =>
    [...layers, ...unknownLayersIn(comp)].some((layer) => users.includes(layer)),
  );
  if (homes.some(({ comp }) => !comp.hidden)) return null;
  const needsCopy = ({ comp }: CompData) => {
    const needed = compsNeededBy(comp.cut?.whole ? [comp.cut.whole] : []);
    return homes.some(({ id }) => needed.has(id));
  };
  const cutComps = Project.allComps().filter(needsCopy);
  if (!cutComps.length) return null;
  const clip = Project.allLayers().find((layer) => cutComps.some(({ id }) => id === hostedComp(layer)));
  const owner = clip ? `clip đã cắt "${clip.name}"` : `bố cục đã cắt "${cutComps[0]!.comp.name}"`;
  return `Phần ẩn của ${owner} vẫn cần ${used} này.`;
}

/**
 * When a cut removes layers from a composition, a hidden copy of the composition is kept, so that they can be restored.
 * Deletes the hidden copies that no composition needs any more.
 */
commitWorks.add({
  id: "unneeded-copies",
  order: 99,
  run() {
    const hidden = Project.storedComps().filter(({ comp }) => comp.hidden);
    const needed = hidden.length ? compsInReach() : new Set();
    for (const { id } of hidden) if (!needed.has(id)) App.project.comps.delete(id);
  },
});
