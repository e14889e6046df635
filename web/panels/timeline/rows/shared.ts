import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Inplace } from "../../../model/inplace/api";
import type { Timeline } from "../timeline";

/** Values that all rows of one composition need during a render. */
export interface Shared {
  tl: Timeline;
  /** Ids of the layers through which the composition is unfolded; empty for the timeline's own composition. */
  chain: readonly string[];
  /** `chain` as a text, which each row stores in its `data-ipctx` attribute. */
  ctx: string;
  /** The timeline's own composition and its current time. */
  host: { id: string; time: number };
  fps: number;
  pps: number;
  /** Device pixels per CSS pixel. Stored here because reading `devicePixelRatio` for each clip would be slow. */
  ratio: number;
  /** Pixels between the start of the timeline and the start of an unfolded nested composition. */
  shift: number;
  selected: ReadonlySet<string>;
  /** Ids of the clips that are used as mattes of other clips. */
  sources: ReadonlySet<string>;
}

/** Collects the values that all rows of the open composition need during a render. */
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

/** Runs `work` with the composition of these rows open. */
export function inside(shared: Shared, work: () => void): void {
  const { chain, host } = shared;
  if (chain.length) Inplace.inChild(host.id, chain, host.time, work);
  else work();
}
