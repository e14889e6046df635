/*
 * Tells which composition is displayed and which one is edited, and runs work in another
 * composition for a moment. The answers derive from `Inplace.st`, so replacing `st` changes them
 * together. `_run` swaps `st`, the time and the open composition and puts them back; `asHost` and
 * `inChild` work out the values for it.
 */
import { App } from "../../core/app";
import { Project } from "../project/api";
import { hostedComp } from "../project/nesting";
import { timeInside } from "../project/within";
import { Inplace, type InplaceApi } from "./api";
import { layersOf } from "./chain";

/**
 * Functions for editing a nested composition while the viewer shows the outer one. The field `ipx` of a layer tells
 * whether the timeline shows the layers nested in that layer.
 */
export const context = {
  isHost: (layer) => hostedComp(layer) !== null,
  isOpen: (layer) => layer.ipx === true && Inplace.isHost(layer),

  toggle(layer) {
    if (!Inplace.isHost(layer)) return;
    if (layer.ipx) delete layer.ipx;
    else layer.ipx = true;
    App.emit("inplace:toggled", { id: layer.id, open: Inplace.isOpen(layer) });
  },

  active: () => Boolean(Inplace.st && !Inplace.st.temp),

  hostData() {
    const { comp, layers } = App.project;
    return Project.getCompData(Inplace.st?.hostId) ?? { comp, layers };
  },

  dispComp: () => Inplace.hostData().comp,

  ctxKey: () => Inplace.st?.chain.join() ?? "",

  // A row without `ipctx` counts as a row of the displayed composition, whose key is empty.
  rowInCtx: (row) => (row.dataset.ipctx ?? "") === Inplace.ctxKey(),

  _run(compId, time, state, work) {
    if (!Project.getCompData(compId)) return undefined;
    const { st } = Inplace;
    const before = App.state.time;
    App.state.time = time;
    Inplace.st = state;
    try {
      return Project.withComp(compId, work);
    } finally {
      App.state.time = before;
      Inplace.st = st;
    }
  },

  asHost<T>(work: () => T): T {
    const { st } = Inplace;
    if (!st || !Project.getCompData(st.hostId)) return work();
    // `hostTime` is evaluated before `_run` sets `st` to null. Afterwards it would return the
    // inner time unconverted.
    return Inplace._run(st.hostId, Inplace.hostTime(), null, work) as T;
  },

  inChild(hostId, chain, hostTime, work) {
    const resolved = Inplace.resolve(hostId, chain);
    if (!resolved) return undefined;
    const { childId, links } = resolved;
    // `temp` makes `active()` return false and `exit` refuse to act while `work` runs.
    const state = { hostId, chain: [...chain], childId, temp: true };
    return Inplace._run(childId, timeInside(layersOf(links), hostTime), state, work);
  },
} satisfies Partial<InplaceApi>;
