import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import { Inplace } from "../inplace/api";
import { isPiece } from "../pieces";
import { Project } from "./api";
import { hostedComp } from "./nesting";
import { ceilToFrame } from "./timing";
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

/**
 * Returns the clip that follows this one with the same content, for example the next part of a cut clip; null if
 * there is none.
 */
export function successorOf(clip: Layer): Layer | null {
  const others = Project.getCompData(Project.compIdOf(clip))?.layers ?? [];
  const later = others.filter((one) => continues(one, clip));
  return later.length ? later.reduce((first, one) => (one.start < first.start ? one : first)) : null;
}

/**
 * While the user edits a nested composition in place, returns the layer that shows the composition `compId`. This can
 * be the edited composition or one between it and the outermost one. Returns null for all others.
 */
export function hostInPlace(compId: string | null): Layer | null {
  const { st } = Inplace;
  const links = (st && Inplace.resolve(st.hostId, st.chain)?.links) ?? [];
  return links.find(({ layer }) => hostedComp(layer) === compId)?.layer ?? null;
}

interface LengthenOptions {
  /** The layer through which the composition is visible. Default: the one in which the user edits it in place. */
  host?: Layer | null;
  /**
   * The composition's new duration is rounded up to a step: 1 step per second means whole seconds, 10 mean tenths of
   * a second. Default: whole frames.
   */
  stepsPerSecond?: number;
}

/**
 * Called after a composition was lengthened. Also lengthens those of its layers that lasted until its old end, or until
 * the last moment that is visible through the clip `host`.
 */
function lengthenLayers(layers: readonly Layer[], host: Layer, oldEnd: number, newEnd: number): void {
  const visibleEnd = timeInside([host], Project.layerEnd(host));
  for (const layer of layers) {
    const last = Project.layerEnd(layer);
    const lastedUntilEnd = last >= oldEnd - END_TOLERANCE || Math.abs(last - visibleEnd) <= END_TOLERANCE;
    if (lastedUntilEnd && last < newEnd && layer.start <= host.srcOffset + START_TOLERANCE)
      layer.dur = newEnd - layer.start;
  }
}

/**
 * Lengthens a composition so that it lasts until `end`, together with the layers that filled it until its old end.
 *
 * `host`: the clip that shows the composition. It is lengthened too, but if it was cut, it can only reach to the start
 * of its next piece. Returns the time that was reached: `end`, or the start of the next piece.
 */
export function lengthen(compId: string | null, end: number, options: LengthenOptions = {}): number {
  const { host = hostInPlace(compId), stepsPerSecond } = options;
  const data = Project.getCompData(compId);
  if (!data) return end;
  const { comp, layers } = data;
  const outer = host && Project.getCompData(Project.compIdOf(host));
  const next = outer && successorOf(host);
  const until = next ? Math.min(end, timeInside([host], next.start)) : end;
  const before = comp.duration;
  if (until > before + START_TOLERANCE) setDuration(comp, ceilToFrame(until, stepsPerSecond ?? comp.fps));
  if (!host) return until;
  lengthenLayers(
    layers,
    host,
    before,
    Math.max(ceilToFrame(until, comp.fps), comp.duration > before ? comp.duration : 0),
  );
  if (!outer) return until;
  const seen = ceilToFrame(timeAround([host], until, outer.comp.fps), outer.comp.fps);
  if (Project.layerEnd(host) < seen) host.dur = Math.min(seen, next?.start ?? seen) - host.start;
  lengthen(outer.comp.id, Project.layerEnd(host), { stepsPerSecond: 1 });
  return until;
}
