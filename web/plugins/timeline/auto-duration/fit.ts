import { App } from "../../../core/app";
import type { CompData, Composition, Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";

const DEFAULT_FPS = 30;

const end = ({ start, dur }: Layer): number => (start || 0) + (dur || 0);

interface Fit {
  duration: number;
  /** The layers that reach from the beginning to the end. */
  backgrounds: Layer[];
  hasContent: boolean;
  /** The content ends where the composition does. */
  contentLeads: boolean;
  /** Whether two times are less than half a frame apart. */
  near(a: number, b: number): boolean;
}

/**
 * The compositions whose content ended with them when last noted. Only there backgrounds get shorter: one that held
 * the end alone was given its length by the user.
 */
let led: ReadonlySet<string> = new Set();

/** How long the composition would be if it ended with its content. */
export function fitOf(comp: Composition, layers: readonly Layer[]): Fit {
  const half = 0.5 / Math.max(1, comp.fps || DEFAULT_FPS);
  const near = (a: number, b: number) => Math.abs(a - b) <= half;
  const now = comp.duration || 0;
  const spans = (layer: Layer) =>
    App.layerType(layer)?.followsDuration && layer.start <= half && near(end(layer), now);
  const backgrounds = layers.filter(spans);
  const last = layers.reduce((latest, layer) => (spans(layer) ? latest : Math.max(latest, end(layer))), 0);
  const held = backgrounds.length && !led.has(comp.id) ? now : 0;
  return {
    duration: last > 0 ? Math.max(Project.minDuration(comp), last, held) : now,
    backgrounds,
    hasContent: backgrounds.length < layers.length,
    contentLeads: near(last, now),
    near,
  };
}

/** Notes where content ends with its composition, before an edit changes that. */
export function noteEnds(): ReadonlySet<string> {
  const leads = ({ comp, layers }: CompData) => fitOf(comp, layers).contentLeads;
  led = new Set(
    Project.allComps()
      .filter(leads)
      .map(({ id }) => id),
  );
  return led;
}

/** What an edit noted counts again when it is recorded, whatever edits inside of it have noted since. */
export function recallEnds(noted: ReadonlySet<string>): void {
  led = noted;
}

/** Brings the duration and the backgrounds in line with the content; true when anything changed. */
export function fitDuration(comp: Composition, layers: readonly Layer[]): boolean {
  const { duration, backgrounds, near } = fitOf(comp, layers);
  const fits = near(duration, comp.duration || 0) && backgrounds.every(({ dur }) => near(dur, duration));
  if (fits) return false;
  comp.duration = duration;
  for (const layer of backgrounds) Object.assign(layer, { start: 0, dur: duration });
  return true;
}
