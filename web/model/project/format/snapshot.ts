import { App } from "../../../core/app";
import type { CompData, Composition, Layer, LayerRuntime } from "../../../core/records";
import { History } from "../../history/api";
import { Inplace } from "../../inplace/api";
import { layerLooks } from "../../layer";
import { Project, type ProjectApi, type ProjectSnapshot, type SavedLayer } from "../api";
import { keep, reads, sameRecord } from "./kept";

/** The document as plain values, shared with the snapshots before and after. */
interface Kept {
  openId: string;
  rootId: string;
  nav: string[];
  nextLayerId: number;
  nextCompId: number;
  comps: readonly { comp: Composition; layers: readonly SavedLayer[] }[];
}

/**
 * The last snapshot's layers and compositions by id: what an edit has not touched is taken over from there, so
 * that a hundred undo steps of a large project hold little more than what changed.
 */
let known = new Map<string, object>();

/**
 * How the timeline shows layers, by their ids, and which compositions hide shy rows. That is no edit of the film,
 * though it is saved: undo leaves it as the user sees it, and needs it only for what it brings back.
 */
type Looks = ReadonlyMap<string, object>;

const compKey = (comp: Composition): string => `comp ${comp.id}`;

const PLAIN: Partial<Layer> = {};

/** Most layers have no look of their own, and share one answer. */
function looksOf(layer: Layer): Partial<Layer> {
  let looks = PLAIN;
  for (const field of layerLooks) if (layer[field]) looks = { ...looks, [field]: true };
  return looks;
}

function looksNow(): Looks {
  const all = [...App.project.comps.values()];
  const looks = new Map<string, object>();
  for (const { comp, layers } of all) {
    looks.set(compKey(comp), comp.shyHide ? { shyHide: true } : {});
    for (const layer of layers) looks.set(layer.id, looksOf(layer));
  }
  return looks;
}

class Snapshot implements ProjectSnapshot {
  constructor(
    readonly kept: Kept,
    readonly rts: ReadonlyMap<string, LayerRuntime>,
    readonly sel: readonly string[],
    readonly looks: Looks,
    readonly hasTwins: boolean,
  ) {}

  rtOf(comp: Composition, layer: { id: string }): LayerRuntime {
    const own = this.hasTwins && this.rts.get(twinKey(comp, layer));
    return own || (this.rts.get(layer.id) ?? {});
  }

  get str(): string {
    return JSON.stringify(this.kept);
  }

  *parts(): Iterable<object> {
    for (const { comp, layers } of this.kept.comps) {
      yield comp;
      yield* layers;
    }
  }

  equals(other: ProjectSnapshot): boolean {
    return other instanceof Snapshot && reads(this.kept, other.kept);
  }
}

/**
 * Ids are unique within a composition only. Two drawings that came back with one runtime part would share one
 * bitmap, and the picture of the second would be lost.
 */
const twinKey = (comp: Composition, layer: { id: string }): string => `${comp.id}/${layer.id}`;

/** One layer that cannot be shown must not keep the others from coming back. */
export function startLayers(layers: readonly Layer[]): void {
  for (const layer of layers) {
    try {
      Project.ensureRt(layer);
    } catch (error) {
      console.error(`[Lớp ${layer.id}]`, error);
    }
  }
}

/** Fields of compositions and layers that snapshots leave out. */
const COMP_ASIDE: ReadonlySet<string> = new Set(["shyHide"]);
const LAYER_ASIDE: ReadonlySet<string> = new Set(["rt", ...layerLooks]);

const without = (record: object, aside: ReadonlySet<string>): object =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !aside.has(name)));

/**
 * Builds the document of a snapshot. Compositions and layers that already equal their copy in the snapshot are taken over
 * from the present document, all others become new objects.
 */
class Exchange {
  /** The new layer objects. */
  readonly fresh: Layer[] = [];
  #looks: Looks | undefined;

  constructor(readonly snapshot: Snapshot) {}

  #lookOf(key: string): object | undefined {
    this.#looks ??= looksNow();
    return (this.#looks.has(key) ? this.#looks : this.snapshot.looks).get(key);
  }

  #layer(saved: SavedLayer, rt: LayerRuntime, present: Layer | undefined): Layer {
    if (present?.rt === rt && sameRecord(present, saved, LAYER_ASIDE)) return present;
    const layer = { ...keep(saved), expanded: false, ...this.#lookOf(saved.id), rt };
    this.fresh.push(layer);
    return layer;
  }

  comp({ comp: saved, layers: all }: Kept["comps"][number]): CompData {
    const present = App.project.comps.get(saved.id);
    const known = new Map(present?.layers.map((layer) => [layer.id, layer]));
    const layers = all.map((layer) => {
      const rt = this.snapshot.rtOf(saved, layer);
      const now = known.get(layer.id);
      known.delete(layer.id);
      return this.#layer(layer, rt, now);
    });
    const isSame = present && sameRecord(present.comp, saved, COMP_ASIDE);
    const comp = isSame ? present.comp : { ...keep(saved), ...this.#lookOf(compKey(saved)) };
    const isWhole = isSame && layers.length === present.layers.length;
    return isWhole && layers.every((layer, i) => layer === present.layers[i]) ? present : { comp, layers };
  }
}

function replaceBy(snapshot: Snapshot): void {
  const { openId, comps, ...head } = snapshot.kept;
  const exchange = new Exchange(snapshot);
  const back = comps.map((data) => exchange.comp(data));
  Project._disposeAll();
  App.project.replace(back, openId);
  Object.assign(App.project, head, { nav: [...head.nav] });
  startLayers(exchange.fresh);
  Project.syncIdCounters();
  App.setSelection(snapshot.sel.filter((id) => App.getLayer(id)));
  App.emit("comp:changed");
  App.emit("nav:changed");
  App.emit("comps:changed");
  History.announce({ restored: true, structure: true });
  App.Renderer.request();
}

export const snapshots = {
  snapshot(): ProjectSnapshot {
    const { comps, rootId, nav, nextLayerId, nextCompId } = App.project;
    const openId = Inplace.dispComp().id;
    const rts = new Map<string, LayerRuntime>();
    let hasTwins = false;
    const seen = new Map<string, object>();
    const take = <T extends object>(id: string, value: T, aside: ReadonlySet<string>): T => {
      const before = known.get(id);
      const kept = before && sameRecord(value, before, aside) ? before : keep(without(value, aside), before);
      seen.set(id, kept);
      return kept as T;
    };
    const takeComp = ({ comp, layers }: CompData) => ({
      comp: take(compKey(comp), comp, COMP_ASIDE),
      layers: layers.map((layer) => {
        const isTwin = rts.has(layer.id);
        hasTwins ||= isTwin;
        rts.set(isTwin ? twinKey(comp, layer) : layer.id, layer.rt);
        return take(layer.id, layer, LAYER_ASIDE) as unknown as SavedLayer;
      }),
    });
    const written = [...comps.values()].map(takeComp);
    known = seen;
    const kept: Kept = { openId, rootId, nav: [...nav], nextLayerId, nextCompId, comps: written };
    return new Snapshot(kept, rts, [...App.state.selection], looksNow(), hasTwins);
  },

  restore(snapshot: ProjectSnapshot): void {
    if (!(snapshot instanceof Snapshot)) throw new TypeError("Không phải ảnh chụp của dự án");
    Inplace._through(snapshot.sel, () => replaceBy(snapshot));
  },
} satisfies Partial<ProjectApi>;
