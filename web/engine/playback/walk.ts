import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { Inplace } from "../../model/inplace/api";
import { Project } from "../../model/project/api";
import { hostedComp } from "../../model/project/nesting";
import { LAST_MOMENT } from "../exact-picture";
import { Renderer } from "../renderer/api";
import {
  Engine,
  type EngineApi,
  type MediaVisitor,
  type MediaWalkContext,
  type MediaWalkParent,
} from "./api";
import { layerGain, silent } from "./layer-gain";

const MAX_DEPTH = 6;

App.clipSpeed = (layer) => {
  const speed = Number(layer?.speed);
  return Number.isFinite(speed) && speed > 0 ? speed : 1;
};

App.mediaTimeAt = (layer, t) => {
  const forward = (layer.srcOffset || 0) + (t - layer.start) * App.clipSpeed(layer);
  if (!layer.reverse) return forward;
  const length = Number(App.layerType(layer)?.mediaDuration?.(layer));
  return length > 0 ? App.util.clamp(length - forward, 0, Math.max(0, length - LAST_MOMENT)) : forward;
};

function descend(
  layers: readonly Layer[],
  inherited: MediaWalkContext,
  above: MediaWalkParent | null,
  depth: number,
  visit: MediaVisitor,
): void {
  const { t } = inherited;
  for (const layer of layers) {
    const active = inherited.active && Renderer.isActive(layer, t);
    const nested = hostedComp(layer);
    if (!nested) {
      visit(layer, { ...inherited, active }, above);
      continue;
    }
    const child = Project.getCompData(nested);
    if (!child || depth >= MAX_DEPTH) continue;
    const inside: MediaWalkContext = {
      t: t - layer.start + (layer.srcOffset || 0),
      active,
      muted: silent(layer, inherited) || !App.layerType(layer)?.hasAudio,
      vol: inherited.vol * layerGain(layer, t, active),
    };
    descend(child.layers, inside, { layer, t, above }, depth + 1, visit);
  }
}

/** A layer with a media element, at the one place of the displayed composition that steers the element. */
export interface MediaVisit {
  element: HTMLMediaElement;
  context: MediaWalkContext;
  above: MediaWalkParent | null;
}

/**
 * A composition may stand in several layers, but each of its clips has only one media element: it follows
 * the first place that plays now.
 */
export function mediaVisits(): Map<Layer, MediaVisit> {
  const visits = new Map<Layer, MediaVisit>();
  Engine.walkMedia((layer, context, above) => {
    const known = visits.get(layer);
    if (known && (known.context.active || !context.active)) return;
    const element = known?.element ?? App.layerMedia(layer);
    if (element) visits.set(layer, { element, context, above });
  });
  return visits;
}

export const walk = {
  walkMedia(visit) {
    const { layers } = Inplace.hostData();
    descend(layers, { t: Inplace.hostTime(), active: true, muted: false, vol: 1 }, null, 0, visit);
  },
} satisfies Partial<EngineApi>;
