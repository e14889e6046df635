import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import { isPiece } from "../pieces";
import { Project } from "./api";
import { hostedComp } from "./nesting";
import { frameFrom } from "./timing";
import { timeAround, timeInside } from "./within";

const START_TOLERANCE = 1e-6;
const END_TOLERANCE = 1e-3;

function setDuration(comp: Composition, duration: number): void {
  if (comp === App.project.comp) Project.setComp({ duration });
  else comp.duration = duration;
}

/**
 * Whether the clip `later` continues `clip`, for example after a cut: it starts after the end of `clip` and shows the
 * same content.
 */
function continues(later: Layer, clip: Layer): boolean {
  if (later === clip || later.start < Project.layerEnd(clip) - START_TOLERANCE) return false;
  const shown = hostedComp(clip);
  return isPiece(later, clip) || (shown !== null && later.row === clip.row && hostedComp(later) === shown);
}

/** Returns the first clip that continues this one after its end; null if there is none. */
export function successorOf(clip: Layer): Layer | null {
  const others = Project.getCompData(Project.compIdOf(clip))?.layers ?? [];
  const later = others.filter((one) => continues(one, clip));
  return later.length ? later.reduce((first, one) => (one.start < first.start ? one : first)) : null;
}

interface LengthenOptions {
  /** The layer through which the composition is visible. */
  host?: Layer | null;
  /** The new end is rounded to a fraction of a second: one divided by this number. Default: the frame rate. */
  parts?: number;
}

/** Lengthens all layers that lasted until the old end of the composition, or until the end of its visible part. */
function lengthenLayers(layers: readonly Layer[], host: Layer, before: number, end: number): void {
  const visibleEnd = timeInside([host], Project.layerEnd(host));
  for (const layer of layers) {
    const last = Project.layerEnd(layer);
    const wasFull = last >= before - END_TOLERANCE || Math.abs(last - visibleEnd) <= END_TOLERANCE;
    if (wasFull && last < end && layer.start <= host.srcOffset + START_TOLERANCE)
      layer.dur = end - layer.start;
  }
}

/**
 * Makes a composition long enough for content that lasts until `end`. Layers that filled the composition still fill
 * it. The `host` layer and the outer composition are lengthened too, unless another clip continues the host before
 * that. Returns the time until which there is space now. Nothing ever gets shorter.
 */
export function lengthen(compId: string | null, end: number, { host, parts }: LengthenOptions = {}): number {
  const data = Project.getCompData(compId);
  if (!data) return end;
  const { comp, layers } = data;
  const outer = host && Project.getCompData(Project.compIdOf(host));
  const next = outer && successorOf(host);
  const until = next ? Math.min(end, timeInside([host], next.start)) : end;
  const before = comp.duration;
  if (until > before + START_TOLERANCE) setDuration(comp, frameFrom(until, parts ?? comp.fps));
  if (!host) return until;
  lengthenLayers(
    layers,
    host,
    before,
    Math.max(frameFrom(until, comp.fps), comp.duration > before ? comp.duration : 0),
  );
  if (!outer) return until;
  const seen = frameFrom(timeAround([host], until, outer.comp.fps), outer.comp.fps);
  if (Project.layerEnd(host) < seen) host.dur = Math.min(seen, next?.start ?? seen) - host.start;
  lengthen(outer.comp.id, Project.layerEnd(host), { parts: 1 });
  return until;
}
