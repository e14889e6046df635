import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import { isPiece } from "../pieces";
import { Project } from "./api";
import { hostedComp } from "./nesting";
import { frameFrom } from "./timing";
import { timeAround, timeInside } from "./within";

const AT_START = 1e-6;
const AT_END = 1e-3;

function setDuration(comp: Composition, duration: number): void {
  if (comp === App.project.comp) Project.setComp({ duration });
  else comp.duration = duration;
}

/** Both show the same, the one after the other: if they lasted at once, it would be seen twice. */
function takesOver(later: Layer, clip: Layer): boolean {
  if (later === clip || later.start < Project.layerEnd(clip) - AT_START) return false;
  const shown = hostedComp(clip);
  return isPiece(later, clip) || (shown !== null && later.row === clip.row && hostedComp(later) === shown);
}

/** The clip that shows what this one shows once it has ended. */
export function successorOf(clip: Layer): Layer | null {
  const others = Project.getCompData(Project.compIdOf(clip))?.layers ?? [];
  const later = others.filter((one) => takesOver(one, clip));
  return later.length ? later.reduce((first, one) => (one.start < first.start ? one : first)) : null;
}

interface LengthenOptions {
  /** The layer through which the composition is seen. */
  host?: Layer | null;
  /** Into so many parts each second is divided, on one of which the composition ends; frames when absent. */
  parts?: number;
}

/** All that lasted as long as the composition, or as long as the clip showed it, goes on doing so. */
function stretch(layers: readonly Layer[], host: Layer, before: number, end: number): void {
  const seen = timeInside([host], Project.layerEnd(host));
  for (const layer of layers) {
    const last = Project.layerEnd(layer);
    const wasFull = last >= before - AT_END || Math.abs(last - seen) <= AT_END;
    if (wasFull && last < end && layer.start <= host.srcOffset + AT_START) layer.dur = end - layer.start;
  }
}

/**
 * Makes room for what lasts until `end` in a composition. Where that is seen through a layer, all that lasted as long as
 * the composition goes on doing so, the layer lasts until then, and the film as long as the layer. Where another clip
 * takes over before, that is the end. Answers until when there is room. Nothing ever gets shorter.
 */
export function lengthen(compId: string | null, end: number, { host, parts }: LengthenOptions = {}): number {
  const data = Project.getCompData(compId);
  if (!data) return end;
  const { comp, layers } = data;
  const outer = host && Project.getCompData(Project.compIdOf(host));
  const next = outer && successorOf(host);
  const until = next ? Math.min(end, timeInside([host], next.start)) : end;
  const before = comp.duration;
  if (until > before + AT_START) setDuration(comp, frameFrom(until, parts ?? comp.fps));
  if (!host) return until;
  stretch(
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
