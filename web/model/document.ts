import { App } from "../core/app";
import type { CompData, Composition, Layer } from "../core/records";
import { Inplace } from "./inplace/api";
import type { ProjectRecord } from "./project/api";

/**
 * The open document with all its compositions. When the user opens another composition, only `openId` changes. The
 * order of `comps` stays the same, because saved files and undo steps contain the compositions in this order.
 */
class DocumentRecord implements ProjectRecord {
  readonly comps = new Map<string, CompData>();
  openId = "";
  evaluated: CompData | null = null;
  rootId = "";
  nav: string[] = [];
  nextLayerId = 1;
  nextCompId = 1;
  mark = Symbol("document");
  _timeStack: Record<string, number> = {};

  /** Empty layer list, returned until the first project exists. */
  #noLayers: Layer[] = [];

  get comp(): Composition {
    return this.comps.get(this.openId)?.comp as Composition;
  }

  get layers(): Layer[] {
    return this.comps.get(this.openId)?.layers ?? this.#noLayers;
  }

  set layers(layers: Layer[]) {
    const open = this.comps.get(this.openId);
    if (open) open.layers = layers;
  }

  get store(): Readonly<Record<string, CompData>> {
    const others = [...this.comps].filter(([id]) => id !== this.openId);
    return Object.freeze(Object.fromEntries(others));
  }

  replace(comps: Iterable<CompData>, openId: string): void {
    const entries = [...comps];
    this.comps.clear();
    for (const data of entries) this.comps.set(data.comp.id, data);
    this.openId = openId;
    this.evaluated = null;
    Inplace.st = null;
    Inplace.bump();
  }
}

App.project = new DocumentRecord();
