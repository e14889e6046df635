import type { CompData, Composition, Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import { isBackground } from "../../../model/project/backgrounds";
import { beginsAtCut } from "../../../model/project/cut-comps";

const DEFAULT_FPS = 30;

const end = ({ start, dur }: Layer): number => (start || 0) + (dur || 0);

interface Fit {
  duration: number;
  /** Layers that last from the beginning to the end of the composition. */
  backgrounds: Layer[];
  hasContent: boolean;
  /**
   * Whether the composition ends together with its last clip, so that the clips seem to determine its duration.
   * Layers that fill the whole duration, such as a background, don't count.
   */
  contentLeads: boolean;
  /** Whether two times are less than half a frame apart. */
  near(a: number, b: number): boolean;
}

/**
 * Ids of the compositions that ended together with their last clip before the present edit. Their duration follows
 * the clips: if the last clip becomes shorter, so do the composition and its background layers. Other compositions
 * with a background keep the duration that the user has chosen.
 */
let endedWithContent: ReadonlySet<string> = new Set();

/** Computes the duration at which the composition ends together with its content. */
export function fitOf(comp: Composition, layers: readonly Layer[]): Fit {
  const halfFrame = 0.5 / Math.max(1, comp.fps || DEFAULT_FPS);
  const near = (a: number, b: number) => Math.abs(a - b) <= halfFrame;
  const currentDuration = comp.duration || 0;
  const backgrounds = layers.filter((layer) => isBackground(layer, comp));
  const last = layers.reduce(
    (latest, layer) => (isBackground(layer, comp) ? latest : Math.max(latest, end(layer))),
    0,
  );
  const followsContent = endedWithContent.has(comp.id);
  // In a part of a cut scene, clips end together because they were cut. So the part doesn't get shorter than it was then.
  const shortest = comp.cut ? Math.min(currentDuration, comp.cut.to ?? comp.cut.duration) : 0;
  const keptDuration = backgrounds.length ? (followsContent ? shortest : currentDuration) : 0;
  return {
    duration: last > 0 ? Math.max(Project.minDuration(comp), last, keptDuration) : currentDuration,
    backgrounds,
    hasContent: backgrounds.length < layers.length,
    contentLeads: near(last, currentDuration),
    near,
  };
}

/** Remembers which compositions end together with their last clip, and returns their ids. Call this before an edit. */
export function rememberFittingComps(): ReadonlySet<string> {
  const endsWithContent = ({ comp, layers }: CompData) => fitOf(comp, layers).contentLeads;
  endedWithContent = new Set(
    Project.allComps()
      .filter(endsWithContent)
      .map(({ id }) => id),
  );
  return endedWithContent;
}

/**
 * Sets which compositions ended together with their last clip before an edit. `compIds`: their ids, which
 * `rememberFittingComps` returned before the edit.
 *
 * Call this after the edit: other edits inside it may have overwritten the remembered ids.
 */
export function restoreFittingComps(compIds: ReadonlySet<string>): void {
  endedWithContent = compIds;
}

/** Adapts the duration and the background layers to the content. Returns true if anything has changed. */
export function fitDuration(comp: Composition, layers: readonly Layer[]): boolean {
  const { duration, backgrounds, near } = fitOf(comp, layers);
  const fits = near(duration, comp.duration || 0) && backgrounds.every((layer) => near(end(layer), duration));
  if (fits) return false;
  comp.duration = duration;
  for (const layer of backgrounds) {
    if (!beginsAtCut(layer, comp)) layer.start = 0;
    layer.dur = duration - layer.start;
  }
  return true;
}
