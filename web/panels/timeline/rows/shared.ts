import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Inplace } from "../../../model/inplace/api";
import type { Timeline } from "../timeline";

/** Values that are the same for all rows of one composition, so they are computed only once for each render. */
export interface RowValues {
  tl: Timeline;
  /**
   * If the rows belong to a nested composition: ids of the layers in which it is nested, the outermost first. Empty if
   * the rows belong to the outermost composition (`host`).
   */
  chain: readonly string[];
  /**
   * The ids in `chain`, joined to one text. The element of each row stores it, to tell to which composition the row
   * belongs.
   */
  ctx: string;
  /** The composition that the timeline shows, and the time of its playhead in seconds. */
  host: { id: string; time: number };
  fps: number;
  /** Zoom of the timeline, in pixels per second. */
  pps: number;
  /** Device pixels per CSS pixel. Stored here because reading `devicePixelRatio` for each clip would be slow. */
  ratio: number;
  /**
   * If the rows belong to a nested composition: distance in pixels between time 0 of the timeline and the start of this
   * composition. Otherwise 0.
   */
  shift: number;
  selected: ReadonlySet<string>;
  /** Ids of the clips that are used as mattes of other clips. */
  sources: ReadonlySet<string>;
}

/**
 * Collects the values that all timeline rows of one composition need while they are drawn.
 *
 * `host`: the composition that the timeline shows. `chain`: if the rows belong to a composition nested in `host`, the
 * ids of the layers that lead to it, the outermost first.
 */
export function rowValuesOf(tl: Timeline, host: RowValues["host"], chain: readonly string[]): RowValues {
  const { comp, layers } = App.project;
  const ctx = Inplace.ctxKey();
  return {
    tl,
    chain,
    ctx,
    host,
    fps: util.fpsOf(comp.fps),
    pps: tl.pps,
    ratio: devicePixelRatio || 1,
    shift: chain.length ? Inplace.off() * tl.pps : 0,
    selected: new Set(App.state.selection),
    sources: new Set(layers.map((layer) => layer.matte?.src).filter((id) => id !== undefined)),
  };
}

/**
 * Runs `work` as if the user had opened the composition whose timeline rows `rowValues` describes. This only makes a
 * difference for the rows of a nested composition, because the outer one (`host`) is already open.
 */
export function withCompOfRows(rowValues: RowValues, work: () => void): void {
  const { chain, host } = rowValues;
  if (chain.length) Inplace.inChild(host.id, chain, host.time, work);
  else work();
}
