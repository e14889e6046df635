import { App } from "../../../core/app";
import type { CompData, Composition, Layer, LayerRuntime } from "../../../core/records";
import { Project, type ProjectApi, type ProjectSnapshot } from "../api";

/** The document without its compositions. */
interface Head {
  openId: string;
  rootId: string;
  nav: string[];
  nextLayerId: number;
  nextCompId: number;
}

/** Keyframes are most of a large document, and most edits don't touch them. */
interface LayerText {
  record: string;
  keys: string;
}

interface CompText {
  comp: string;
  layers: readonly LayerText[];
}

/**
 * The texts of the last snapshot by layer id. A layer that reads the same takes over the older text objects,
 * so that a hundred undo steps of a large project hold little more than what changed.
 */
let known = new Map<string, LayerText>();

function textOf(layer: Layer): LayerText {
  // The stand-ins keep the order of the fields.
  const record = JSON.stringify({ ...layer, rt: undefined, keys: 0 });
  const keys = JSON.stringify(layer.keys);
  const before = known.get(layer.id);
  if (before?.record === record && before.keys === keys) return before;
  return {
    record: before?.record === record ? before.record : record,
    keys: before?.keys === keys ? before.keys : keys,
  };
}

function sameComp(a: CompText, b: CompText | undefined): boolean {
  const sameLayer = (text: LayerText, i: number) => {
    const other = b?.layers[i];
    return text === other || (text.record === other?.record && text.keys === other.keys);
  };
  return a.comp === b?.comp && a.layers.length === b.layers.length && a.layers.every(sameLayer);
}

class Snapshot implements ProjectSnapshot {
  constructor(
    readonly head: string,
    readonly comps: readonly CompText[],
    readonly rts: ReadonlyMap<string, LayerRuntime>,
    readonly sel: readonly string[],
  ) {}

  get str(): string {
    return JSON.stringify(this.read());
  }

  equals(other: ProjectSnapshot): boolean {
    return (
      other instanceof Snapshot &&
      this.head === other.head &&
      this.comps.length === other.comps.length &&
      this.comps.every((comp, i) => sameComp(comp, other.comps[i]))
    );
  }

  /** The document as new records, still without runtime parts. */
  read(): Head & { comps: CompData[] } {
    const layer = ({ record, keys }: LayerText): Layer =>
      Object.assign(JSON.parse(record), { keys: JSON.parse(keys) });
    const comps = this.comps.map(({ comp, layers }) => ({
      comp: JSON.parse(comp) as Composition,
      layers: layers.map(layer),
    }));
    return { ...(JSON.parse(this.head) as Head), comps };
  }
}

/**
 * Ids are unique within a composition only. Two drawings that came back with one runtime part would share one
 * bitmap, and the picture of the second would be lost.
 */
const twinKey = (comp: Composition, layer: Layer): string => `${comp.id}/${layer.id}`;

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

export const snapshots = {
  snapshot(): ProjectSnapshot {
    const { comps, openId, rootId, nav, nextLayerId, nextCompId } = App.project;
    const head: Head = { openId, rootId, nav, nextLayerId, nextCompId };
    const rts = new Map<string, LayerRuntime>();
    const texts = new Map<string, LayerText>();
    const write =
      (comp: Composition) =>
      (layer: Layer): LayerText => {
        const text = textOf(layer);
        texts.set(layer.id, text);
        rts.set(rts.has(layer.id) ? twinKey(comp, layer) : layer.id, layer.rt);
        return text;
      };
    const written = [...comps.values()].map(({ comp, layers }) => ({
      comp: JSON.stringify(comp),
      layers: layers.map(write(comp)),
    }));
    known = texts;
    return new Snapshot(JSON.stringify(head), written, rts, [...App.state.selection]);
  },

  restore(snapshot: ProjectSnapshot): void {
    if (!(snapshot instanceof Snapshot)) throw new TypeError("Không phải ảnh chụp của dự án");
    const { openId, comps, ...head } = snapshot.read();
    const { rts } = snapshot;
    for (const { comp, layers } of comps) {
      for (const layer of layers) layer.rt = rts.get(twinKey(comp, layer)) ?? rts.get(layer.id) ?? {};
    }
    Project._disposeAll();
    App.project.replace(comps, openId);
    Object.assign(App.project, head);
    startLayers(Project.allLayers());
    Project.syncIdCounters();
    App.setSelection(snapshot.sel.filter((id) => App.getLayer(id)));
    App.emit("comp:changed");
    App.emit("nav:changed");
    App.emit("comps:changed");
    App.emit("project:changed", { restored: true, structure: true });
    App.Renderer.request();
  },
} satisfies Partial<ProjectApi>;
