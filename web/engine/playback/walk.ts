import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { Inplace } from "../../model/inplace/api";
import { hostedComp } from "../../model/project/nesting";
import { type NestingStep, walkWithin } from "../../model/project/within";
import { LAST_PICTURE_MARGIN_SECONDS } from "../exact-picture";
import { Renderer } from "../renderer/api";
import { Engine, type EngineApi, type MediaWalkContext } from "./api";
import { isSilent, layerGain } from "./layer-gain";

App.clipSpeed = (layer) => {
  const speed = Number(layer?.speed);
  return Number.isFinite(speed) && speed > 0 ? speed : 1;
};

App.mediaTimeAt = (layer, t) => {
  const forward = (layer.srcOffset || 0) + (t - layer.start) * App.clipSpeed(layer);
  if (!layer.reverse) return forward;
  const length = Number(App.layerType(layer)?.mediaDuration?.(layer));
  return length > 0
    ? util.clamp(length - forward, 0, Math.max(0, length - LAST_PICTURE_MARGIN_SECONDS))
    : forward;
};

function isShown(layer: Layer, t: number, above: NestingStep | null): boolean {
  const only = above && App.layerType(above.layer)?.shownInside;
  return only ? only(above.layer, above.t) === layer : Renderer.isActive(layer, t);
}

/**
 * One occurrence of a clip with a media element. If a composition is nested several times, its clips occur several
 * times, but each clip has only one element.
 *
 * `above`: the composition layer that contains this occurrence; null at the top level.
 */
export interface ClipOccurrence {
  element: HTMLMediaElement;
  context: MediaWalkContext;
  above: NestingStep | null;
}

/**
 * Returns the seconds until the clip and all compositions around it have started. The result is negative after the
 * start.
 */
export function untilStart(layer: Layer, { context, above }: Omit<ClipOccurrence, "element">): number {
  let wait = layer.start - context.t;
  for (let outer = above; outer; outer = outer.above) wait = Math.max(wait, outer.layer.start - outer.t);
  return wait;
}

/**
 * A clip occurs several times if its composition is nested several times. Returns whether the clip will start sooner
 * in the first of two occurrences than in the second.
 */
function isSooner(layer: Layer, first: Omit<ClipOccurrence, "element">, second: ClipOccurrence): boolean {
  const [firstWait, secondWait] = [untilStart(layer, first), untilStart(layer, second)];
  return firstWait > 0 && (secondWait <= 0 || firstWait < secondWait);
}

/**
 * Returns for each clip the occurrence that its media element follows. If a composition is nested several times, its
 * clips occur several times, but each clip has only one element. The element follows the first occurrence that plays
 * now, or else the one that starts next.
 */
export function clipOccurrences(): Map<Layer, ClipOccurrence> {
  const occurrences = new Map<Layer, ClipOccurrence>();
  Engine.walkMedia((layer, context, above) => {
    const known = occurrences.get(layer);
    if (known?.context.active) return;
    if (known && !context.active && !isSooner(layer, { context, above }, known)) return;
    const element = known?.element ?? App.layerMedia(layer);
    if (element) occurrences.set(layer, { element, context, above });
  });
  return occurrences;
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
      const muted = isSilent(layer, inherited) || !App.layerType(layer)?.hasAudio;
      return { active, muted, vol: inherited.vol * layerGain(layer, t, active) };
    });
  },
} satisfies Partial<EngineApi>;
