import { App } from "../../core/app";
import type { Composition, Layer } from "../../core/records";
import { util } from "../../core/util";
import { Project } from "./api";
import { timeAround } from "./within";

const AT_START = 1e-6;
const AT_END = 1e-3;

/** Rounded up, unless the value is there already but for rounding. */
const up = (value: number, step: number): number =>
  Number((Math.ceil(value / step - 1e-6) * step).toFixed(9));

function setDuration(comp: Composition, duration: number): void {
  if (comp === App.project.comp) Project.setComp({ duration });
  else comp.duration = duration;
}

interface LengthenOptions {
  /** The layer through which the composition is seen. */
  host?: Layer | null;
  /** The composition's new length is a multiple of so many seconds; a frame when absent. */
  step?: number;
}

/**
 * Makes room for what lasts until `end` in a composition. Where that is seen through a layer, all that lasted as long as
 * the composition goes on doing so, the layer lasts until then, and the film as long as the layer.
 */
export function lengthen(compId: string | null, end: number, { host, step }: LengthenOptions = {}): void {
  const data = Project.getCompData(compId);
  if (!data) return;
  const { comp, layers } = data;
  const before = comp.duration;
  if (end > before + AT_START) setDuration(comp, up(end, step ?? 1 / util.fpsOf(comp.fps)));
  if (!host) return;
  for (const layer of layers) {
    const wasFull = layer.start <= AT_START && layer.start + layer.dur >= before - AT_END;
    if (wasFull && comp.duration > before) layer.dur = comp.duration - layer.start;
  }
  const outer = Project.getCompData(Project.compIdOf(host));
  if (!outer) return;
  const seen = timeAround([host], end, outer.comp.fps);
  if (host.start + host.dur < seen) host.dur = seen - host.start;
  lengthen(outer.comp.id, host.start + host.dur, { step: 1 });
}
