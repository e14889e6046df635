import { App } from "../../core/app";
import type { Box } from "../../core/box";
import type { Pair } from "../../core/geometry";
import { type Ordered, OrderedList } from "../../core/ordered";
import type {
  CompData,
  Composition,
  Keyframe,
  Layer,
  LayerRuntime,
  Matrix,
  MediaItem,
  PropValue,
} from "../../core/records";
import type { CompItem, MediaMeta } from "../media-item";
import type { RefMaps } from "../refs";
import "../comp";
import "../layer";

/**
 * The open document. All compositions live in one table of fixed order; `comp`, `layers` and `store`
 * are views of it: the open composition, its layers, and all the others.
 */
export interface ProjectRecord {
  /** Every composition under its own id, in the order in which they were added. */
  readonly comps: Map<string, CompData>;
  /** The composition being edited; `Inplace` tells which one is on show. To change it, use `openComp` or `withComp`. */
  openId: string;
  /** The composition being drawn or evaluated, when it is not the open one; it need not be in the table. */
  evaluated: CompData | null;
  readonly comp: Composition;
  /** Index 0 is the top of the stack. */
  layers: Layer[];
  readonly store: Readonly<Record<string, CompData>>;
  rootId: string;
  /** The path from the root to the open composition. */
  nav: string[];
  nextLayerId: number;
  nextCompId: number;
  /**
   * Another one for each new or loaded project, while undo keeps it. Ids begin anew in every project: what was
   * copied under another mark comes from strangers, whatever its ids are.
   */
  mark: symbol;
  /** The playhead last used in each composition that was left. */
  _timeStack: Record<string, number>;
  /** Exchanges all compositions, as a new project, loading and undo do. */
  replace(comps: Iterable<CompData>, openId: string): void;
}

/** The document at one moment, as the undo history keeps it. */
export interface ProjectSnapshot {
  /** Equal documents have equal texts. Written anew at each call: compare snapshots with `equals`. */
  readonly str: string;
  /** The runtime part of every layer by its id. */
  readonly rts: ReadonlyMap<string, LayerRuntime>;
  readonly sel: readonly string[];
  /** The parts that it shares with other snapshots, so that each is counted once. */
  parts(): Iterable<object>;
  /** Whether the other one shows the same document. */
  equals(other: ProjectSnapshot): boolean;
}

/** A layer as files hold it: without its runtime part. */
export type SavedLayer = Omit<Layer, "rt">;

export interface SavedComp {
  comp: Composition;
  layers: SavedLayer[];
}

/** The saved document: `project.json`. Sections of features are added by declaration merging. */
export interface ProjectJSON {
  format: string;
  version: number;
  savedAt?: string;
  /** The root composition. */
  comp: Composition;
  media?: MediaMeta[];
  nextLayerId?: number;
  nextCompId?: number;
  rootId?: string;
  layers: SavedLayer[];
  /** All other compositions. */
  comps?: SavedComp[];
  openPath?: string[];
  [section: string]: unknown;
}

/** A part of the saved document that a feature owns; its id is the key in the document. */
export interface DocumentSection<T = unknown> extends Ordered {
  /** The value to save; undefined leaves the key out. */
  save(): T | undefined;
  /** Called for each new and loaded project, also when the document has no such key. */
  load(value: T | undefined): void;
  /** Takes what an imported project brings, beside what the open one has. */
  merge?(value: T | undefined): void;
  /** Load only after everyone has heard of the new document. */
  late?: boolean;
}

/** Brings compositions of older files up to date, before anything of them is seen. */
export interface DocumentUpgrade extends Ordered {
  run(comps: readonly CompData[]): void;
}

/** Layers that can't do without each other, such as a skeleton and what hangs on its bones. */
export interface Companions extends Ordered {
  /** Those of `all`, the layers of one composition, that go along with the gathered ones. */
  of(gathered: ReadonlySet<Layer>, all: readonly Layer[]): Iterable<Layer>;
}

export interface OpenOptions {
  path?: string[];
  /** The composition layer through which the composition is entered. */
  fromLayer?: Layer;
  time?: number | null;
  selectLayerId?: string | null;
}

export interface AddLayerOptions {
  start?: number;
  dur?: number;
  name?: string;
  row?: string;
  index?: number;
  /** A row id, or "__bottom". */
  aboveRow?: string | null;
  /** It lies within the composition however near the end is: who draws there doesn't ask for a longer film. */
  within?: boolean;
  /** Below all others, from the composition's beginning to its end. */
  background?: boolean;
  select?: boolean;
  mediaId?: string;
  compId?: string;
  [own: string]: unknown;
}

export interface PlaceOptions {
  /** The row on which the item was dropped. */
  row?: string | null;
  aboveRow?: string | null;
  select?: boolean;
}

/** What comes from a file, a library or another program. It is copied: the source keeps what it has. */
export interface Incoming {
  comps?: readonly SavedComp[];
  /** They go into the open composition. */
  layers?: readonly SavedLayer[];
  /** From the media ids at the source to those in the project: what `Media.bringIn` answers. */
  media?: ReadonlyMap<string, string>;
  /** What becomes of references to anything that does not come along; they go when absent. */
  outside?: RefMaps;
}

export interface Arrivals {
  /** In the order in which they came; they are part of the project. */
  comps: CompData[];
  /** Not yet in a composition, and without a row. */
  layers: Layer[];
  /** From the ids at the source to the new ones. */
  compIds: Map<string, string>;
  layerIds: Map<string, string>;
}

export interface CopyOptions {
  /** Compositions that are copied too: copies that show one of them show its copy. */
  comps?: readonly string[];
  /** What becomes of references to anything that is not copied; they stay when absent. */
  outside?: RefMaps;
  /** The copies go on as pieces of their sources. */
  piece?: boolean;
}

export interface SplitOptions {
  /** The second part goes onto a new row above. */
  newRow?: boolean;
  /** Both parts go on showing the same composition. */
  shallow?: boolean;
}

export interface LoadOptions {
  /** Rebuilds the media library from the document's list instead of re-linking by name. */
  restoreMedia?(list: MediaMeta[]): void;
  quiet?: boolean;
}

export interface ProjectApi {
  // compositions
  defaultComp(): Composition;
  adoptComp(raw?: Partial<Composition> | null): Composition;
  minDuration(comp?: Composition): number;
  newProject(): void;
  allLayers(): Layer[];
  getCompData(id: string | null | undefined): CompData | null;
  allComps(): (CompData & { id: string })[];
  idNum(id: string | number): number;
  usedCompIds(): Set<string>;
  usedLayerIds(): Set<string>;
  allocCompId(): string;
  allocLayerId(): string;
  syncIdCounters(): { maxC: number; maxL: number; nextCompId: number; nextLayerId: number };
  compIdOf(layer: Layer | string | null | undefined): string | null;
  compPath(from: string, to: string): Layer[] | null;
  compUses(id: string, target: string): boolean;
  createComp(options?: Partial<Composition>): string;
  /** Makes a composition the open one without any event. Prefer `withComp`. */
  _activate(id: string): void;
  /** Runs synchronous work with another composition open, without events; always switches back. */
  withComp<T>(id: string, work: () => T): T;
  openComp(id: string, options?: OpenOptions): boolean;
  closeComp(): boolean;
  removeComp(id: string): boolean;
  setComp(patch: Partial<Composition>): void;
  _pauseLayer(layer: Layer): void;
  _disposeAll(): void;
  _releaseAll(): void;
  reinitMedia(mediaId: string): void;
  /** Builds what the layers need for their media anew; `ids`: only those of these media. */
  reinitAllMedia(ids?: readonly string[]): void;

  // layers
  makeBase(type: string, name?: string): Layer;
  ensureRt(layer: Layer): void;
  addLayer(type: string, options?: AddLayerOptions): Layer;
  /** Where new layers go: above that row, or above the selection. Sounds in it count only for sounds. */
  insertIndex(aboveRow?: string | null, added?: readonly Layer[]): number;
  placeInRow(layer: Layer, rowId: string): void;
  addMedia(item: MediaItem | CompItem, time?: number, options?: PlaceOptions): Layer | null;
  addCompItem(item: Pick<CompItem, "compId">, time?: number, options?: PlaceOptions): Layer | null;
  /**
   * Adds what came together, in one step, and selects it. From `time` on pictures and films follow one another; sound
   * lies beside what comes next. `place` says where an item goes, given the layer before it.
   */
  addInTurn(
    items: readonly (MediaItem | CompItem)[],
    time: number,
    place: (item: MediaItem | CompItem, before: Layer | undefined) => PlaceOptions,
  ): Layer[];
  removeLayers(ids: readonly string[]): void;
  moveLayer(id: string, index: number): void;
  /**
   * Detached copies, with references among them carried over. All copying goes through here, or ids would be shared
   * with the originals.
   */
  copyLayers(sources: readonly Layer[], options?: CopyOptions): Layer[];
  /**
   * The one door for saved compositions and layers. All get ids of their own, references among them are carried
   * over, and those to what did not come along go. Runs inside an edit.
   */
  bringIn(incoming: Incoming): Arrivals;
  _cloneLayer(source: Layer): Layer;
  /** A copy of a composition in the document, its layers included; null when there is none of this id. */
  cloneComp(id: string): string | null;
  duplicate(layer: Layer): Layer;
  duplicateAll(layers: readonly Layer[]): Layer[];
  /**
   * Cuts a clip in two and answers the second part. What a composition layer shows is cut along, so that each part
   * has a composition of its own.
   */
  split(layer: Layer, time: number, options?: SplitOptions): Layer | null;
  snapLayerTiming(layer: Layer, fps?: number): Layer;
  snapAdjacentCuts(layers: Layer[], fps?: number): void;
  snapAllTiming(): void;
  fit(layer: Layer, mode: string): void;
  setProp(layer: Layer, prop: string, value: PropValue, time?: number): void;
  _byId(id: string): Layer | null;
  layerEnd(layer: Layer): number;

  // parents and pre-composing
  canParent(child: Layer, parent: Layer | null): boolean;
  setParent(child: Layer, parent: Layer | null, compensate?: boolean): boolean;
  childrenOf(layer: Layer): Layer[];
  precompose(layers: Layer[], name?: string): Layer | null;
  /** The layers with all that goes along, in the order of `all`, their composition's layers. */
  withCompanions(layers: readonly Layer[], all?: readonly Layer[]): Layer[];

  // the saved document and undo snapshots
  snapshot(): ProjectSnapshot;
  restore(snapshot: ProjectSnapshot): void;
  _ser(layer: Layer): SavedLayer;
  toJSON(): ProjectJSON;
  loadJSON(json: ProjectJSON | null | undefined, options?: LoadOptions): void;
  /** Layers of a file as layers of the program, without those of unknown types. Their runtime parts are empty. */
  adoptLayers(saved: readonly SavedLayer[] | undefined): Layer[];
  /** Runs the upgrades of older files; loading and merging call it. */
  upgrade(comps: readonly CompData[]): void;
}

/** Who belongs to a set of layers, and moves with it into another composition. */
export const companionKinds = new OrderedList<Companions>("Lớp đi cùng");

/** A feature's own part of the saved document. */
export const documentSections = new OrderedList<DocumentSection>("Phần của dự án");

/** Brings older files up to date. */
export const documentUpgrades = new OrderedList<DocumentUpgrade>("Nâng cấp dự án");

/** Something that moves layers beside their keyframes and their parents, such as a path that they follow. */
export interface PlaceSource extends Ordered {
  /** Whether it moves the layer now: a copy may have come to where there is nothing of the kind. */
  holds(layer: Layer): boolean;
  /** Moves another layer in the same way, which has the values of the first. `from` may be a copy of a record. */
  handOn(from: Readonly<Layer>, to: Layer): void;
  /** Lets go of the layer and leaves its values as they are: `model/project/carriers` makes up for what they lack. */
  release(layer: Layer): void;
}

export const placeSources = new OrderedList<PlaceSource>("Nguồn vị trí");

/** Where the top of a parent chain hangs on something else than a layer, such as a bone. */
export interface FrameSource extends PlaceSource {
  /** What goes before the layer's own matrix; null when the layer hangs on nothing. */
  matrix(layer: Layer, t: number): Matrix | null;
  /** The layer that owns it. */
  carrier(layer: Layer): Layer | null;
}

/** Whoever makes a layer out of another one, takes it out of its composition or frees it asks `carriers.ts`. */
export const frameSources = new OrderedList<FrameSource>("Khung gốc");

/** Keyframes that a layer takes over: those of a property of another layer. */
export interface Inheritance {
  from: Readonly<Layer>;
  prop: string;
  /** The layer's own property that has them now. */
  own: string;
  keys: Keyframe[];
}

/** What else of a layer counts from what it hangs on, besides its place and the keyframes of that. */
export interface Reframed extends Ordered {
  /** The layer hangs on something else now: `frame` leads there from where it hung. Its keyframes have been changed. */
  run(layer: Layer, frame: Matrix): void;
  /** The anchor has moved so far in there, with the layer's positions. The picture stays. */
  moved?(layer: Layer, by: Pair): void;
  /**
   * Whether the movements of these parents stay what they are when a layer leaves them. If nobody says so, they become
   * keyframes of the layer's own place.
   */
  keepsApart?(parents: readonly Layer[]): boolean;
  /** Keyframes of other layers have come to the layer as well, which goes on with what they did there. */
  gotKeys?(layer: Layer, keys: readonly Inheritance[]): void;
  /** These keyframes were added: they do what its parents until now did with the layer. */
  tookOver?(layer: Layer, parents: readonly Layer[], added: readonly Keyframe[]): void;
}

export const reframed = new OrderedList<Reframed>("Khung mới");

declare module "../../core/app" {
  interface Namespaces {
    project: ProjectRecord;
    Project: ProjectApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "comp:changed": undefined;
    "comps:changed": undefined;
    "nav:changed": undefined;
    "project:loaded": { missing: number };
    "history:changed": undefined;
    /** Somebody has changed a drawing's bitmap, and nothing outside the box. Without it the change would not be saved. */
    "layer:pixels": { id: string; box?: Box };
  }
}

/** The document's operations; implemented by the files of `model/project/`. */
export const Project = {} as ProjectApi;
App.Project = Project;
