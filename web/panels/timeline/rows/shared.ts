import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Inplace } from "../../../model/inplace/api";
import type { Timeline } from "../timeline";

/** Values that are the same for all rows of one composition, so they are computed only once for each render. */
export interface RowValues {
  tl: Timeline;
  /**
   * The timeline can also show rows of nested compositions. Ids of the layers in which the composition of these rows is
   * nested, the outermost first. Empty for rows of the outermost composition (`host`).
   */
  chain: readonly string[];
  /**
   * The ids in `chain` as one text. It is written into the element of each row, and tells to which composition the
   * row belongs.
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
