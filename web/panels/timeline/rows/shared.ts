import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Inplace } from "../../../model/inplace/api";
import type { Timeline } from "../timeline";

/** What the rows of one composition share in one render. */
export interface Shared {
  tl: Timeline;
  /** The layers through which the composition was unfolded; empty for the timeline's own. */
  chain: readonly string[];
  /** The same as a text, as rows carry it. */
  ctx: string;
  /** The composition of the timeline and its playhead. */
  host: { id: string; time: number };
  fps: number;
  pps: number;
  /** Pixels of the screen for one of the page; asking the browser for each clip would be felt. */
  ratio: number;
  /** Pixels by which the tracks of an unfolded composition start later. */
  shift: number;
  selected: ReadonlySet<string>;
  /** Clips that cut out another one. */
  sources: ReadonlySet<string>;
}

/** Of the composition that is open now. */
export function sharedBy(tl: Timeline, host: Shared["host"], chain: readonly string[]): Shared {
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

/** Runs with the composition of these rows open. */
export function inside(shared: Shared, work: () => void): void {
  const { chain, host } = shared;
  if (chain.length) Inplace.inChild(host.id, chain, host.time, work);
  else work();
}
