import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { Inplace } from "../../model/inplace/api";
import { hostedComp } from "../../model/project/nesting";
import { type NestingStep, walkWithin } from "../../model/project/within";
import { LAST_MOMENT } from "../exact-picture";
import { Renderer } from "../renderer/api";
import { Engine, type EngineApi, type MediaWalkContext } from "./api";
import { layerGain, silent } from "./layer-gain";

App.clipSpeed = (layer) => {
  const speed = Number(layer?.speed);
  return Number.isFinite(speed) && speed > 0 ? speed : 1;
};

App.mediaTimeAt = (layer, t) => {
  const forward = (layer.srcOffset || 0) + (t - layer.start) * App.clipSpeed(layer);
  if (!layer.reverse) return forward;
  const length = Number(App.layerType(layer)?.mediaDuration?.(layer));
  return length > 0 ? util.clamp(length - forward, 0, Math.max(0, length - LAST_MOMENT)) : forward;
};

function isShown(layer: Layer, t: number, above: NestingStep | null): boolean {
  const only = above && App.layerType(above.layer)?.shownInside;
  return only ? only(above.layer, above.t) === layer : Renderer.isActive(layer, t);
}

/** A layer with a media element, at the one place of the displayed composition that steers the element. */
export interface MediaVisit {
  element: HTMLMediaElement;
  context: MediaWalkContext;
  above: NestingStep | null;
}

/** Seconds until a clip and all that it stands in have begun; below 0 since then. */
export function untilStart(layer: Layer, { context, above }: Omit<MediaVisit, "element">): number {
  let wait = layer.start - context.t;
  for (let outer = above; outer; outer = outer.above) wait = Math.max(wait, outer.layer.start - outer.t);
  return wait;
}

/** Of two places where a clip doesn't play now, the one where it will be next. */
function isSooner(layer: Layer, visit: Omit<MediaVisit, "element">, known: MediaVisit): boolean {
  const [wait, other] = [untilStart(layer, visit), untilStart(layer, known)];
  return wait > 0 && (other <= 0 || wait < other);
}

/**
 * A composition may stand in several layers, but each of its clips has only one media element: it follows
 * the first place that plays now, or else the one that will be next.
 */
export function mediaVisits(): Map<Layer, MediaVisit> {
  const visits = new Map<Layer, MediaVisit>();
  Engine.walkMedia((layer, context, above) => {
    const known = visits.get(layer);
    if (known?.context.active) return;
    if (known && !context.active && !isSooner(layer, { context, above }, known)) return;
    const element = known?.element ?? App.layerMedia(layer);
    if (element) visits.set(layer, { element, context, above });
  });
  return visits;
}

export const walk = {
  walkMedia(visit, place = { layers: Inplace.hostData().layers, t: Inplace.hostTime() }) {
    const whole: Omit<MediaWalkContext, "t"> = { active: true, muted: false, vol: 1 };
    walkWithin(place, whole, (layer, { t, above }, inherited) => {
      const active = inherited.active && isShown(layer, t, above);
      if (!hostedComp(layer)) {
        visit(layer, { ...inherited, t, active }, above);
        return null;
      }
      const muted = silent(layer, inherited) || !App.layerType(layer)?.hasAudio;
      return { active, muted, vol: inherited.vol * layerGain(layer, t, active) };
    });
  },
} satisfies Partial<EngineApi>;
