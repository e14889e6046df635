import { App } from "../../../core/app";
import type { CompData, Composition, Layer, LayerRuntime } from "../../../core/records";
import { History } from "../../history/api";
import { Inplace } from "../../inplace/api";
import { displaySwitches } from "../../layer";
import { Project, type ProjectApi, type ProjectSnapshot, type SavedLayer } from "../api";
import { copyShared, equalsCopy, type FieldNames, sameRecord } from "./kept";

/**
 * A copy of the document for undo, without any data that exist only while the program runs. Unchanged parts are
 * shared with earlier and later copies.
 */
interface DocumentCopy {
  openId: string;
  rootId: string;
  /**
   * Ids of the compositions that the user has opened one inside the other, from the root composition to the one that
   * is open now.
   */
  nav: string[];
  nextLayerId: number;
  nextCompId: number;
  comps: readonly { comp: Composition; layers: readonly SavedLayer[] }[];
}

/**
 * Layers and compositions of the last snapshot by id. Unchanged ones are reused, so a hundred undo steps of a large
 * project need little more memory than the changes.
 */
let lastParts = new Map<string, object>();

/**
 * Display settings of the timeline, such as unfolded layers, by layer or composition id. Undo leaves these settings
 * as they are, with one exception: a deleted layer that undo restores gets its old settings back.
 */
type DisplaySettings = ReadonlyMap<string, object>;

const compKey = (comp: Composition): string => `comp ${comp.id}`;

const NO_DISPLAY_SETTINGS: Partial<Layer> = {};

/** Returns the layer's display settings. Most layers have none and share the same empty object. */
function displaySettingsOf(layer: Layer): Partial<Layer> {
  let settings = NO_DISPLAY_SETTINGS;
  for (const field of displaySwitches) if (layer[field]) settings = { ...settings, [field]: true };
  return settings;
}

function currentDisplaySettings(): DisplaySettings {
  const all = [...App.project.comps.values()];
  const settings = new Map<string, object>();
  for (const { comp, layers } of all) {
    settings.set(compKey(comp), comp.shyHide ? { shyHide: true } : {});
    for (const layer of layers) settings.set(layer.id, displaySettingsOf(layer));
  }
  return settings;
}

class Snapshot implements ProjectSnapshot {
  constructor(
    readonly kept: DocumentCopy,
    readonly rts: ReadonlyMap<string, LayerRuntime>,
    readonly sel: readonly string[],
    readonly looks: DisplaySettings,
    readonly hasTwins: boolean,
  ) {}

  rtOf(comp: Composition, layer: { id: string }): LayerRuntime {
    const own = this.hasTwins && this.rts.get(layerKey(comp, layer));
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
    return other instanceof Snapshot && equalsCopy(this.kept, other.kept);
  }
}

/**
 * Returns a key that identifies a layer in the whole document. The layer's id isn't enough, because two compositions
 * may contain layers with the same id.
 */
const layerKey = (comp: Composition, layer: { id: string }): string => `${comp.id}/${layer.id}`;

/**
 * Creates the data that layers need only while the editor runs, such as media players. If one layer fails, the others
 * are still started.
 */
export function startLayers(layers: readonly Layer[]): void {
  for (const layer of layers) {
    try {
      Project.ensureRt(layer);
    } catch (error) {
      console.error(`[Lớp ${layer.id}]`, error);
    }
  }
}

/**
 * Fields that undo snapshots don't contain: runtime data (`rt`), and settings that only change how the timeline shows
 * a layer (`displaySwitches`).
 */
const OMITTED_COMP_FIELDS: FieldNames = new Set(["shyHide"]);
const OMITTED_LAYER_FIELDS: FieldNames = {
  has: (field) => field === "rt" || (displaySwitches as ReadonlySet<string>).has(field),
};

const without = (record: object, omitted: FieldNames): object =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !omitted.has(name)));

/**
 * Restores the document of a snapshot. Unchanged compositions and layers of the present document are kept; all others
 * become new objects.
 */
class SnapshotRestorer {
  /** Restored layers that are new objects. They still need their runtime data, such as media players. */
  readonly fresh: Layer[] = [];
  #displaySettings: DisplaySettings | undefined;

  constructor(readonly snapshot: Snapshot) {}

  #displaySettingsOf(key: string): object | undefined {
    this.#displaySettings ??= currentDisplaySettings();
    return (this.#displaySettings.has(key) ? this.#displaySettings : this.snapshot.looks).get(key);
  }

  #layer(saved: SavedLayer, rt: LayerRuntime, present: Layer | undefined): Layer {
    if (present?.rt === rt && sameRecord(present, saved, OMITTED_LAYER_FIELDS)) return present;
    const layer = { ...copyShared(saved), expanded: false, ...this.#displaySettingsOf(saved.id), rt };
    this.fresh.push(layer);
    return layer;
  }

  comp({ comp: saved, layers: all }: DocumentCopy["comps"][number]): CompData {
    const present = App.project.comps.get(saved.id);
    const known = new Map(present?.layers.map((layer) => [layer.id, layer]));
    const layers = all.map((layer) => {
      const rt = this.snapshot.rtOf(saved, layer);
      const now = known.get(layer.id);
      known.delete(layer.id);
      return this.#layer(layer, rt, now);
    });
    const isSame = present && sameRecord(present.comp, saved, OMITTED_COMP_FIELDS);
    const comp = isSame ? present.comp : { ...copyShared(saved), ...this.#displaySettingsOf(compKey(saved)) };
    const isWhole = isSame && layers.length === present.layers.length;
    return isWhole && layers.every((layer, i) => layer === present.layers[i]) ? present : { comp, layers };
  }
}

function replaceBy(snapshot: Snapshot): void {
  const { openId, comps, ...head } = snapshot.kept;
  const exchange = new SnapshotRestorer(snapshot);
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
    const take = <T extends object>(id: string, value: T, aside: FieldNames): T => {
      const before = lastParts.get(id);
      const kept =
        before && sameRecord(value, before, aside) ? before : copyShared(without(value, aside), before);
      seen.set(id, kept);
      return kept as T;
    };
    const takeComp = ({ comp, layers }: CompData) => ({
      comp: take(compKey(comp), comp, OMITTED_COMP_FIELDS),
      layers: layers.map((layer) => {
        const isTwin = rts.has(layer.id);
        hasTwins ||= isTwin;
        rts.set(isTwin ? layerKey(comp, layer) : layer.id, layer.rt);
        return take(layer.id, layer, OMITTED_LAYER_FIELDS) as unknown as SavedLayer;
      }),
    });
    const written = [...comps.values()].map(takeComp);
    lastParts = seen;
    const kept: DocumentCopy = { openId, rootId, nav: [...nav], nextLayerId, nextCompId, comps: written };
    return new Snapshot(kept, rts, [...App.state.selection], currentDisplaySettings(), hasTwins);
  },

  restore(snapshot: ProjectSnapshot): void {
    if (!(snapshot instanceof Snapshot)) throw new TypeError("Không phải ảnh chụp của dự án");
    Inplace._through(snapshot.sel, () => replaceBy(snapshot));
  },
} satisfies Partial<ProjectApi>;
