import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Inplace } from "../../../model/inplace/api";
import type { Timeline } from "../timeline";

/** Values that are computed once for each render, because all rows of one composition need them. */
export interface RowValues {
  tl: Timeline;
  /**
   * The timeline can also show the rows of a nested composition. For these rows, contains the ids of the layers in
   * which their composition is nested, the outermost first. Empty for the rows of the outer composition.
   */
  chain: readonly string[];
  /**
   * Text with the ids of all layers in which the rows' composition is nested. Each row's element stores this text, to
   * tell to which composition the row belongs.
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
   * Distance in pixels between time 0 of the timeline and the start of the nested composition; 0 for rows of the
   * outer one.
   */
  shift: number;
  selected: ReadonlySet<string>;
  /** Ids of the clips that are used as mattes of other clips. */
  sources: ReadonlySet<string>;
}

/**
 * Collects the values that all rows of one composition need during a render. `host` is the outer composition of the
 * timeline. If the rows belong to a composition that is nested in it, `chain` contains the ids of the layers in which
 * it is nested.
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
 * Runs `work` while the composition to which these rows belong is the open one. The timeline may show the rows of a
 * nested composition below those of the outer one (`host`).
 */
export function withCompOfRows(shared: RowValues, work: () => void): void {
  const { chain, host } = shared;
  if (chain.length) Inplace.inChild(host.id, chain, host.time, work);
  else work();
}
