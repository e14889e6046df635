import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import { Project } from "./api";
import { frameFrom } from "./timing";
import { timeAround } from "./within";

const AT_START = 1e-6;
const AT_END = 1e-3;

function setDuration(comp: Composition, duration: number): void {
  if (comp === App.project.comp) Project.setComp({ duration });
  else comp.duration = duration;
}

interface LengthenOptions {
  /** The layer through which the composition is seen. */
  host?: Layer | null;
  /** Into so many parts each second is divided, on one of which the composition ends; frames when absent. */
  parts?: number;
}

/**
 * Makes room for what lasts until `end` in a composition. Where that is seen through a layer, all that lasted as long as
 * the composition goes on doing so, the layer lasts until then, and the film as long as the layer.
 */
export function lengthen(compId: string | null, end: number, { host, parts }: LengthenOptions = {}): void {
  const data = Project.getCompData(compId);
  if (!data) return;
  const { comp, layers } = data;
  const before = comp.duration;
  if (end > before + AT_START) setDuration(comp, frameFrom(end, parts ?? comp.fps));
  if (!host) return;
  for (const layer of layers) {
    const wasFull = layer.start <= AT_START && layer.start + layer.dur >= before - AT_END;
    if (wasFull && comp.duration > before) layer.dur = comp.duration - layer.start;
  }
  const outer = Project.getCompData(Project.compIdOf(host));
  if (!outer) return;
  const seen = frameFrom(timeAround([host], end, outer.comp.fps), outer.comp.fps);
  if (host.start + host.dur < seen) host.dur = seen - host.start;
  lengthen(outer.comp.id, host.start + host.dur, { parts: 1 });
}
