import { App } from "../../../core/app";
import type { CompData, Composition, Layer, LayerRuntime } from "../../../core/records";
import { History } from "../../history/api";
import { Inplace } from "../../inplace/api";
import { displaySwitches } from "../../layer";
import { Project, type ProjectApi, type ProjectSnapshot, type SavedLayer } from "../api";
import { copyShared, equalsCopy, type FieldNames, sameRecord } from "./kept";

/** A composition as plain values. An unchanged one is the same object in earlier and later snapshots. */
interface KeptComp {
  comp: Composition;
  layers: readonly SavedLayer[];
}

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
  comps: readonly KeptComp[];
}

/**
 * The compositions of the last snapshot. Unchanged ones and their unchanged layers are used again, so a hundred undo
 * steps of a large project need little more memory than the changes.
 */
let lastComps: readonly KeptComp[] = [];

/**
 * The copy of each hidden composition in the last snapshot, by the composition's list of layers. Hidden layers get a
 * new list before they change (see `willChangeHidden`), so the copy is right as long as the list is the same.
 */
const hiddenCopies = new WeakMap<readonly Layer[], KeptComp>();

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

/** Returns the display settings of all compositions and layers. The entry is an empty object if nothing is set. */
function currentDisplaySettings(): DisplaySettings {
  const settings = new Map<string, object>();
  for (const { comp, layers } of App.project.comps.values()) {
    settings.set(compKey(comp), comp.shyHide ? { shyHide: true } : {});
    for (const layer of layers) settings.set(layer.id, displaySettingsOf(layer));
  }
  return settings;
}

/** Returns the settings of the compositions and layers that have any. */
function changedDisplaySettings(): DisplaySettings {
  const settings = new Map<string, object>();
  for (const { comp, layers } of App.project.comps.values()) {
    if (comp.shyHide) settings.set(compKey(comp), { shyHide: true });
    for (const layer of layers) {
      const own = displaySettingsOf(layer);
      if (own !== NO_DISPLAY_SETTINGS) settings.set(layer.id, own);
    }
  }
  return settings;
}

class Snapshot implements ProjectSnapshot {
  /**
   * `kept`: copy of the document. `runtimesByComp`: runtime data of the layers, as one list for each composition in
   * `kept`. `sel`: ids of the selected layers.
   */
  constructor(
    readonly kept: DocumentCopy,
    readonly runtimesByComp: readonly (readonly LayerRuntime[])[],
    readonly sel: readonly string[],
    readonly displaySettings: DisplaySettings,
  ) {}

  get str(): string {
    return JSON.stringify(this.kept);
  }

  *parts(): Iterable<object> {
    for (const { comp, layers } of this.kept.comps) {
      yield comp;
      yield* layers;
    }
  }

  runtimes(): Iterable<LayerRuntime> {
    return this.runtimesByComp.flat();
  }

  equals(other: ProjectSnapshot): boolean {
    return other instanceof Snapshot && equalsCopy(this.kept, other.kept);
  }
}

/**
 * Creates the data that layers need only while the editor runs, such as media players. If one layer fails, the others
 * are still started. `comp`: the composition that contains the layers, if it has just been read from a file.
 */
export function startLayers(layers: readonly Layer[], comp?: Composition): void {
  for (const layer of layers) {
    // Layers of hidden compositions are never shown, so they need no media players.
    if (comp?.hidden) layer.rt.dormant = true;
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

/** Returns `before`, the record in the last snapshot, if the record hasn't changed since, otherwise a new copy. */
const copyOf = <T extends object>(record: T, before: object | undefined, omitted: FieldNames): T =>
  (before && sameRecord(record, before, omitted)
    ? before
    : copyShared(without(record, omitted), before)) as T;

/** Copies compositions for a new snapshot. */
class CompCopier {
  readonly #comps = new Map(lastComps.map((kept) => [kept.comp.id, kept]));
  #layers: ReadonlyMap<string, SavedLayer> | undefined;

  /**
   * Finds a layer of the last snapshot by its id. Creates the map `#layers` only at the first call, because it is only
   * needed if layers were added, deleted or moved.
   */
  #lastLayer(id: string): SavedLayer | undefined {
    this.#layers ??= new Map(lastComps.flatMap(({ layers }) => layers).map((layer) => [layer.id, layer]));
    return this.#layers.get(id);
  }

  copy(data: CompData): KeptComp {
    const { comp, layers } = data;
    if (!comp.hidden) return this.#compare(data);
    const known = hiddenCopies.get(layers);
    if (known && sameRecord(comp, known.comp, OMITTED_COMP_FIELDS)) return known;
    const kept = this.#compare(data);
    hiddenCopies.set(layers, kept);
    return kept;
  }

  #compare({ comp, layers }: CompData): KeptComp {
    const last = this.#comps.get(comp.id);
    const lastLayers = last?.layers ?? [];
    const kept = copyOf(comp, last?.comp, OMITTED_COMP_FIELDS);
    /** Index in `lastLayers` of the layer that probably comes next, since most layers keep their order. */
    let next = 0;
    const lastCopyOf = ({ id }: Layer) => {
      if (lastLayers[next]?.id === id) return lastLayers[next++];
      const moved = this.#lastLayer(id);
      const place = moved ? lastLayers.indexOf(moved) : -1;
      if (place >= 0) next = place + 1;
      return moved;
    };
    const layerCopies = layers.map((layer) =>
      copyOf<SavedLayer>(layer, lastCopyOf(layer), OMITTED_LAYER_FIELDS),
    );
    const hasSameLayers =
      layerCopies.length === lastLayers.length && layerCopies.every((copy, i) => copy === lastLayers[i]);
    return last && kept === last.comp && hasSameLayers ? last : { comp: kept, layers: layerCopies };
  }
}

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
    return (this.#displaySettings.has(key) ? this.#displaySettings : this.snapshot.displaySettings).get(key);
  }

  #layer(saved: SavedLayer, rt: LayerRuntime, present: Layer | undefined): Layer {
    if (present?.rt === rt && sameRecord(present, saved, OMITTED_LAYER_FIELDS)) return present;
    const layer = { ...copyShared(saved), expanded: false, ...this.#displaySettingsOf(saved.id), rt };
    this.fresh.push(layer);
    return layer;
  }

  comp({ comp: saved, layers: all }: KeptComp, runtimes: readonly LayerRuntime[]): CompData {
    const present = App.project.comps.get(saved.id);
    const known = new Map(present?.layers.map((layer) => [layer.id, layer]));
    const layers = all.map((layer, i) => {
      const now = known.get(layer.id);
      known.delete(layer.id);
      return this.#layer(layer, runtimes[i] ?? {}, now);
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
  const back = comps.map((data, i) => exchange.comp(data, snapshot.runtimesByComp[i]!));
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
    const all = [...comps.values()];
    const copier = new CompCopier();
    lastComps = all.map((data) => copier.copy(data));
    const kept: DocumentCopy = { openId, rootId, nav: [...nav], nextLayerId, nextCompId, comps: lastComps };
    const runtimesByComp = all.map(({ layers }) => layers.map(({ rt }) => rt));
    return new Snapshot(kept, runtimesByComp, [...App.state.selection], changedDisplaySettings());
  },

  restore(snapshot: ProjectSnapshot): void {
    if (!(snapshot instanceof Snapshot)) throw new TypeError("Không phải ảnh chụp của dự án");
    Inplace._through(snapshot.sel, () => replaceBy(snapshot));
  },
} satisfies Partial<ProjectApi>;
