/**
 * When a clip that shows a composition is cut, each part of the clip gets its own copy of the composition, with only
 * those layers that this part shows. If the user makes a part longer again, for example by moving the cut, the missing
 * layers are restored from a hidden copy that was made before the cut.
 */

import { App } from "../../core/app";
import type { CompData, Layer } from "../../core/records";
import { util } from "../../core/util";
import { willChangeHidden } from "../comp";
import { commitWorks } from "../history/api";
import { Inplace } from "../inplace/api";
import { isVisual } from "../layer";
import { piecesOf } from "../pieces";
import { Tracks } from "../tracks/api";
import { Project } from "./api";
import { endBackgroundsAtCut, extendBackgrounds } from "./backgrounds";
import { bringBack, isHidden, standsFor } from "./bring-back";
import {
  beginsAtCut,
  endsAtCut,
  growEnd,
  growStart,
  limitsOf,
  makeWhole,
  type Span,
  TOLERANCE,
} from "./cut-comps";
import { hostedComp } from "./nesting";
import { separateFromOtherParts } from "./own-comps";
import { ceilToFrame, floorToFrame } from "./timing";
import { compIn, timeInside } from "./within";

/** Used where another part of a cut clip always has what was cut off. */
const NEVER_ALONE: Span = { from: Number.POSITIVE_INFINITY, to: Number.NEGATIVE_INFINITY };

/** Used where no other part of a cut clip has what was cut off. */
const ALONE: Span = { from: Number.NEGATIVE_INFINITY, to: Number.POSITIVE_INFINITY };

/**
 * When a clip is cut, each part shows its own copy of the composition, which is cut as well. Returns the times around
 * the copy that `clip` shows at which the other parts begin to have something: the latest before its start and the
 * earliest after its end. Infinite if there is no other part on that side.
 */
function nearestOthers(clip: Layer): Span {
  const { from, to } = limitsOf(compIn(clip)!.comp);
  const others = piecesOf(clip).flatMap((part) => (part === clip ? [] : (compIn(part)?.comp ?? [])));
  const spans = others.map(limitsOf);
  return {
    from: Math.max(
      ALONE.from,
      ...spans.map((one) => (one.from < from - TOLERANCE ? Math.min(one.to, from) : ALONE.from)),
    ),
    to: Math.min(
      ALONE.to,
      ...spans.map((one) => (one.to > to + TOLERANCE ? Math.max(one.from, to) : ALONE.to)),
    ),
  };
}

/**
 * Whether the user has added pictures beyond one end of a cut composition: before its start ("from") or after its end
 * ("to"). Sounds don't count. `whole`: copy of the composition from before the cut.
 */
function hasNewBeyond(side: keyof Span, { comp, layers }: CompData, whole: CompData): boolean {
  const { from, to } = limitsOf(comp);
  // If the user gives the cut composition a new ending, its layers often begin on the last visible frame, because users
  // see nothing after it.
  const last = floorToFrame(to - util.timeOfFrame(1), comp.fps);
  const first = ceilToFrame(from + util.timeOfFrame(1), comp.fps);
  const isBeyondCut = (layer: Layer) => {
    const [start, end] = [layer.start, Project.layerEnd(layer)];
    return side === "to"
      ? start > last - TOLERANCE && end > to + TOLERANCE
      : end < first + TOLERANCE && start < from - TOLERANCE;
  };
  const isNew = (layer: Layer) =>
    isVisual(layer) && !whole.layers.some((original) => standsFor(layer, original));
  return layers.some((layer) => isBeyondCut(layer) && isNew(layer));
}

/**
 * Makes the cut at one end of the composition final: the layers that the cut has removed are never restored. Layers
 * that it has only shortened get their old length back.
 */
function forgetCut(side: keyof Span, data: CompData | null): void {
  const cut = data?.comp.cut;
  if (!cut) return;
  const { comp, layers } = data;
  for (const layer of layers) {
    if (!(side === "to" ? endsAtCut : beginsAtCut)(layer, comp)) continue;
    if (side === "to") growEnd(layer, comp.fps, Number.POSITIVE_INFINITY);
    else growStart(layer, comp.fps, Number.NEGATIVE_INFINITY);
    forgetCut(side, compIn(layer));
  }
  delete cut[side];
}

/**
 * Extends the layers that the cut has shortened, so that the composition lasts from `from` to `to`. Restores those that
 * it has removed. `replaced`: see `bringBack`.
 */
function extend(data: CompData, now: Span, replaced: Span): void {
  const { comp, layers } = data;
  const { from, to } = now;
  const before = limitsOf(comp);
  const whole = Project.getCompData(comp.cut!.whole);
  // Removed layers are restored from `whole`, a hidden copy from before the cut. If the composition was cut several
  // times, this copy was cut too, so extend it first.
  if (whole) regrow(whole, now, NEVER_ALONE);
  const isLater = to > before.to;
  const backgrounds = isLater ? endBackgroundsAtCut(comp, layers) : [];
  for (const layer of layers) {
    if (isLater && endsAtCut(layer, comp)) growEnd(layer, comp.fps, to);
    if (from < before.from && beginsAtCut(layer, comp)) growStart(layer, comp.fps, from);
  }
  Object.assign(comp.cut!, isLater && { to }, from < before.from && { from });
  if (whole) bringBack(data, whole, { before, now, replaced });
  if (isLater) extendBackgrounds(data, backgrounds);
}

/**
 * Extends a cut composition, so that it shows everything between the times `from` and `to` again. `others` tells when the
 * other parts of the cut clip have something around this composition.
 *
 * The user may have made something new at a time that no other part has, such as another ending. Then those old layers
 * aren't restored that were only seen at this time.
 */
function regrow(data: CompData, { from, to }: Span, others: Span): void {
  const { comp, layers } = data;
  const before = limitsOf(comp);
  const grows = { from: from < before.from - TOLERANCE, to: to > before.to + TOLERANCE };
  if (!comp.cut || (!grows.from && !grows.to)) return;
  willChangeHidden(data);
  const whole = Project.getCompData(comp.cut.whole);
  const isAlone = { from: others.from < before.from - TOLERANCE, to: others.to > before.to + TOLERANCE };
  const replaced = { ...before };
  for (const side of ["from", "to"] as const) {
    if (!grows[side] || !isAlone[side] || !whole || !hasNewBeyond(side, data, whole)) continue;
    if (Number.isFinite(others[side])) replaced[side] = others[side];
    else {
      forgetCut(side, data);
      grows[side] = false;
    }
  }
  const now = {
    from: grows.from ? Math.min(from, replaced.from) : before.from,
    to: grows.to ? Math.max(to, replaced.to) : before.to,
  };
  extend(data, now, replaced);
  // A hidden copy may show compositions that the user also sees elsewhere. Those compositions must not change when only
  // the hidden copy is extended.
  const mayGrow = (layer: Layer) => !comp.hidden || isHidden(hostedComp(layer));
  for (const layer of layers.filter(mayGrow)) {
    const inside = (t: number) => (Number.isFinite(t) ? timeInside([layer], t) : t);
    regrowInside(layer, { from: inside(others.from), to: inside(others.to) });
  }
  Tracks.normalize(layers, comp);
}

/**
 * Cutting a clip also cuts the composition that it shows. If the clip has become longer since then, extends the
 * composition and restores the layers that the cut has removed. `others`: see `regrow`.
 */
export function regrowInside(clip: Layer, others?: Span): void {
  const data = compIn(clip);
  if (!data?.comp.cut) return;
  const { fps } = data.comp;
  const from = floorToFrame(timeInside([clip], clip.start), fps);
  const to = ceilToFrame(timeInside([clip], Project.layerEnd(clip)), fps);
  regrow(data, { from, to }, others ?? nearestOthers(clip));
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

commitWorks.add({
  id: "regrow",
  order: 15,
  run() {
    // An edit may have made clips longer than the cut compositions that they show. If the user edits a nested
    // composition in place, this can also happen in the compositions around it.
    const { st } = Inplace;
    for (const { layer, compId } of (st && Inplace.resolve(st.hostId, st.chain)?.links) ?? [])
      Project.withComp(compId, () => regrowInside(layer));
    for (const clip of App.project.layers) regrowInside(clip);
    // Begins with the last part, so that the first one keeps the compositions that the user knows.
    for (const clip of App.project.layers.toReversed()) separateFromOtherParts(clip);
  },
});
