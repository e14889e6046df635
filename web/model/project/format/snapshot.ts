import { App } from "../../../core/app";
import type { CompData, Composition, Layer, LayerRuntime } from "../../../core/records";
import { Project, type ProjectApi, type ProjectSnapshot } from "../../project-api";

/** The document without its compositions. */
interface Head {
  openId: string;
  rootId: string;
  nav: string[];
  nextLayerId: number;
  nextCompId: number;
}

interface CompText {
  comp: string;
  layers: readonly string[];
}

/**
 * The texts of the last snapshot by layer id. A layer that reads the same takes over the older text object,
 * so that a hundred undo steps of a large project hold little more than what changed.
 */
let known = new Map<string, string>();

/** One text for each layer instead of one for the whole document, so that snapshots can share them. */
class Snapshot implements ProjectSnapshot {
  constructor(
    readonly head: string,
    readonly comps: readonly CompText[],
    readonly rts: ReadonlyMap<string, LayerRuntime>,
    readonly sel: readonly string[],
  ) {}

  get str(): string {
    const comps = this.comps.map(({ comp, layers }) => `{"comp":${comp},"layers":[${layers.join(",")}]}`);
    return `${this.head.slice(0, -1)},"comps":[${comps.join(",")}]}`;
  }

  equals(other: ProjectSnapshot): boolean {
    const same = (a: CompText, b: CompText | undefined) =>
      a.comp === b?.comp &&
      a.layers.length === b.layers.length &&
      a.layers.every((text, i) => text === b.layers[i]);
    return (
      other instanceof Snapshot &&
      this.head === other.head &&
      this.comps.length === other.comps.length &&
      this.comps.every((comp, i) => same(comp, other.comps[i]))
    );
  }
}

function textOf({ rt: _, ...record }: Layer): string {
  const text = JSON.stringify(record);
  const before = known.get(record.id);
  return before === text ? before : text;
}

function revive({ comp, layers }: CompText, rts: ReadonlyMap<string, LayerRuntime>): CompData {
  const reviveLayer = (text: string): Layer => {
    const layer = JSON.parse(text) as Layer;
    layer.rt = rts.get(layer.id) ?? {};
    return layer;
  };
  return { comp: JSON.parse(comp) as Composition, layers: layers.map(reviveLayer) };
}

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
    const texts = new Map<string, string>();
    const write = (layer: Layer): string => {
      const text = textOf(layer);
      texts.set(layer.id, text);
      rts.set(layer.id, layer.rt);
      return text;
    };
    const written = [...comps.values()].map(({ comp, layers }) => ({
      comp: JSON.stringify(comp),
      layers: layers.map(write),
    }));
    known = texts;
    return new Snapshot(JSON.stringify(head), written, rts, [...App.state.selection]);
  },

  restore(snapshot: ProjectSnapshot): void {
    if (!(snapshot instanceof Snapshot)) throw new TypeError("Không phải ảnh chụp của dự án");
    const { openId, ...head } = JSON.parse(snapshot.head) as Head;
    const comps = snapshot.comps.map((comp) => revive(comp, snapshot.rts));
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
