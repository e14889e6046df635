/**
 * When a clip that shows a composition is cut, each part of the clip gets its own copy of the composition, with only
 * those layers that this part shows. If the user makes a part longer again, for example by moving the cut, the missing
 * layers are restored from a hidden copy that was made before the cut.
 */

import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";
import { willChangeHidden } from "../comp";
import { commitWorks } from "../history/api";
import { Inplace } from "../inplace/api";
import { piecesOf } from "../pieces";
import { Tracks } from "../tracks/api";
import { Project } from "./api";
import { endBackgroundsAtCut, extendBackgrounds } from "./backgrounds";
import { bringBack, isHidden } from "./bring-back";
import {
  beginsAtCut,
  cutEnd,
  cutStart,
  endsAtCut,
  growEnd,
  growStart,
  isSeen,
  limitsOf,
  makeWhole,
  type Span,
  TOLERANCE,
} from "./cut-comps";
import { hostedComp } from "./nesting";
import { separateFromOtherParts } from "./own-comps";
import { ceilToFrame, floorToFrame } from "./timing";
import { compIn, timeInside } from "./within";

/**
 * Whether missing layers of the composition are restored from the hidden copy `whole`. If the composition was cut
 * several times, each cut has made such a copy of what the one before had left.
 */
const wasCutFrom = (data: CompData | null, whole: string | undefined): boolean => {
  const id = data?.comp.cut?.whole;
  return Boolean(id) && (id === whole || wasCutFrom(Project.getCompData(id), whole));
};

/**
 * If the user has grouped everything in a cut composition, its missing layers return to this group. Returns the clips that
 * show the group. Other clips may show parts of the same scene too, but not at the scene's own times.
 */
export const groupsOfAll = ({ comp, layers }: Pick<CompData, "comp" | "layers">): Layer[] =>
  layers.filter(
    (layer) =>
      wasCutFrom(compIn(layer), comp.cut?.whole) &&
      Math.abs(timeInside([layer], layer.start) - layer.start) < TOLERANCE,
  );

/** If the user has taken everything out of such a group again, nothing must return to it. */
function forgetDissolvedGroups(data: CompData): void {
  const groups = groupsOfAll(data).flatMap((layer) => compIn(layer) ?? []);
  for (const { comp, layers } of groups) if (!layers.length) delete comp.cut;
}

/**
 * Extends a cut composition, so that it shows everything between the times `from` and `to` again: gives the layers that
 * the cut has shortened their old length, and restores those that it has removed. Returns true if anything has changed.
 */
function regrow(data: CompData, { from, to }: Span): boolean {
  const { comp, layers } = data;
  const before = limitsOf(comp);
  const now = {
    from: from < before.from - TOLERANCE ? from : before.from,
    to: to > before.to + TOLERANCE ? to : before.to,
  };
  const grows = { from: now.from < before.from, to: now.to > before.to };
  if (!comp.cut || (!grows.from && !grows.to)) return false;
  willChangeHidden(data);
  forgetDissolvedGroups(data);
  // Removed layers are restored from `whole`, a hidden copy from before the cut. If the composition was cut several
  // times, this copy was cut too, so extend it first.
  const whole = Project.getCompData(comp.cut.whole);
  if (whole) regrow(whole, now);
  const backgrounds = grows.to ? endBackgroundsAtCut(comp, layers) : [];
  for (const layer of layers) {
    if (grows.to && endsAtCut(layer, comp)) growEnd(layer, comp.fps, to);
    if (grows.from && beginsAtCut(layer, comp)) growStart(layer, comp.fps, from);
  }
  Object.assign(comp.cut, grows.to && { to }, grows.from && { from });
  const isInAddedTime = (layer: Layer) =>
    (grows.from && isSeen(layer, { from: now.from, to: before.from })) ||
    (grows.to && isSeen(layer, { from: before.to, to: now.to }));
  if (whole && !groupsOfAll(data).some(isInAddedTime)) bringBack(data, whole, before, now);
  if (grows.to) extendBackgrounds(data, backgrounds);
  // A hidden copy may show compositions that the user also sees elsewhere. Those compositions must not change when only
  // the hidden copy is extended.
  for (const layer of layers) if (!comp.hidden || isHidden(hostedComp(layer))) regrowInside(layer);
  Tracks.normalize(layers, comp);
  return true;
}

/**
 * Cutting a clip also cuts the composition that it shows. If the clip has become longer since then, extends the
 * composition and restores the layers that the cut has removed. Returns true if anything has changed.
 */
export function regrowInside(clip: Layer): boolean {
  const data = compIn(clip);
  if (!data?.comp.cut) return false;
  const { fps } = data.comp;
  return regrow(data, {
    from: floorToFrame(timeInside([clip], clip.start), fps),
    to: ceilToFrame(timeInside([clip], Project.layerEnd(clip)), fps),
  });
}

/**
 * Call this before layers of the open composition are replaced by another layer, such as a nested composition.
 * Restores what cuts have shortened or removed, because this is no longer possible in the new layer.
 */
export function makeWholeInside(layers: readonly Layer[]): void {
  const { comp } = App.project;
  endBackgroundsAtCut(comp, layers);
  for (const layer of layers) {
    makeWhole(layer, comp);
    regrowInside(layer);
  }
}

/**
 * A new layer is going to replace the layers `old`. Returns a function that lets the new layer begin and end at the
 * same cuts through the composition as the old ones. Call it when the new layer has its full length.
 */
export function cutLike(old: readonly Layer[]): (by: Layer) => void {
  const { comp } = App.project;
  const { from, to } = limitsOf(comp);
  const isAfterStart = old.every(({ start }) => start > from - TOLERANCE);
  const isBeforeEnd = old.every((layer) => Project.layerEnd(layer) < to + TOLERANCE);
  return (by) => {
    if (isBeforeEnd && Project.layerEnd(by) > to + TOLERANCE) cutEnd(by, comp, to);
    if (isAfterStart && by.start < from - TOLERANCE) cutStart(by, comp, from);
  };
}

/** Describes which time of its composition a clip shows. */
const spanShown = ({ start, dur, srcOffset }: Layer): string => [start, dur, srcOffset].join();

commitWorks.add({
  id: "regrow",
  order: 15,
  begin: () => new Map(App.project.layers.map((layer) => [layer.id, spanShown(layer)])),
  run(spansBefore) {
    // An edit may have made clips longer than the cut compositions that they show. If the user edits a nested
    // composition in place, this can also happen in the compositions around it.
    const { st } = Inplace;
    for (const { layer, compId } of (st && Inplace.resolve(st.hostId, st.chain)?.links) ?? [])
      Project.withComp(compId, () => regrowInside(layer));
    const extended = App.project.layers.filter(regrowInside);
    const changed = App.project.layers.filter((clip) => spansBefore.get(clip.id) !== spanShown(clip));
    // Begins with the extended parts, so that the others keep the nested compositions that the user knows.
    for (const clip of new Set([...extended, ...changed.flatMap((one) => piecesOf(one))]))
      separateFromOtherParts(clip);
  },
});
