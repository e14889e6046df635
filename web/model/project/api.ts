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
 * The open document. All compositions are in one table with a fixed order. `comp`, `layers` and `store` are derived
 * from it: the open composition, its layers, and all other compositions.
 */
export interface ProjectRecord {
  /** All compositions by id, in the order in which they were added. */
  readonly comps: Map<string, CompData>;
  /**
   * Id of the edited composition. `Inplace` tells which one is displayed. Change this with `openComp` or `withComp`.
   */
  openId: string;
  /** The composition that is being drawn or evaluated, if it is not the open one. It need not be in `comps`. */
  evaluated: CompData | null;
  readonly comp: Composition;
  /** Layers of the open composition; index 0 is the top layer. */
  layers: Layer[];
  readonly store: Readonly<Record<string, CompData>>;
  rootId: string;
  /** Ids of the compositions from the root to the open one. */
  nav: string[];
  nextLayerId: number;
  nextCompId: number;
  /**
   * Identifies the project in this session: new for each created or opened project, unchanged by undo. Ids start
   * again in every project, so ids in the clipboard are only valid with the same mark.
   */
  mark: symbol;
  /** Last playhead position of each composition that was open before. */
  _timeStack: Record<string, number>;
  /** Replaces all compositions, when a project is created or opened and on undo. */
  replace(comps: Iterable<CompData>, openId: string): void;
}

/** A snapshot of the document, for undo. */
export interface ProjectSnapshot {
  /**
   * The document as text. Equal documents have equal texts. Computed at each call, so compare snapshots with
   * `equals`.
   */
  readonly str: string;
  /** Runtime data (`rt`) of every layer, by layer id. */
  readonly rts: ReadonlyMap<string, LayerRuntime>;
  readonly sel: readonly string[];
  /** Returns the objects that the snapshot may share with others, so that their memory can be counted once. */
  parts(): Iterable<object>;
  /** Whether both snapshots contain the same document. */
  equals(other: ProjectSnapshot): boolean;
}

/** A layer as stored in files, without the data that exists only while the editor runs (`rt`). */
export type SavedLayer = Omit<Layer, "rt">;

export interface SavedComp {
  comp: Composition;
  layers: SavedLayer[];
}

/** The saved document (`project.json`). Features add their own sections by declaration merging. */
export interface ProjectJSON {
  format: string;
  version: number;
  savedAt?: string;
  /** Settings of the root composition. Its layers are in `layers`. */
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

/** A part of the saved document that belongs to a feature. The section's id is its key in the document. */
export interface DocumentSection<T = unknown> extends Ordered {
  /** Returns the value to save; undefined leaves the key out. */
  save(): T | undefined;
  /**
   * Called with the saved value for each created or opened project. The value is undefined if the document doesn't
   * contain the section.
   */
  load(value: T | undefined): void;
  /** Adds the saved value of an imported project to this section of the open project. */
  merge?(value: T | undefined): void;
  /** Whether to load the section only after the events for the new document were emitted. */
  late?: boolean;
}

/** Converts compositions of older files to the current format before anything else uses them. */
export interface DocumentUpgrade extends Ordered {
  run(comps: readonly CompData[]): void;
}

/** Defines layers that must stay together, such as a skeleton and the layers attached to its bones. */
export interface Companions extends Ordered {
  /**
   * Returns the layers that must be moved together with those in `gathered`. `all` contains all layers of their
   * composition.
   */
  of(gathered: ReadonlySet<Layer>, all: readonly Layer[]): Iterable<Layer>;
}

export interface OpenOptions {
  path?: string[];
  /** The layer through which the user enters the composition. */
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
  /** Id of the row above which the layer is inserted, or "__bottom". */
  aboveRow?: string | null;
  /**
   * Whether the layer must end before the composition does, even if the layer then gets very short. Otherwise, a
   * layer near the end makes the composition longer.
   */
  within?: boolean;
  /** Whether to put the layer below all others, from the start to the end of the composition. */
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

/**
 * Compositions and layers from a file, a library or another program. They are copied, so the source isn't changed.
 */
export interface Incoming {
  comps?: readonly SavedComp[];
  /** Layers for the open composition. */
  layers?: readonly SavedLayer[];
  /** Maps media ids of the source to ids in the project, as returned by `Media.bringIn`. */
  media?: ReadonlyMap<string, string>;
  /**
   * New ids for references from imported layers to things that are not imported. Without this option, such references
   * are removed.
   */
  outside?: RefMaps;
}

export interface Arrivals {
  /** The imported compositions in their original order. They are already part of the project. */
  comps: CompData[];
  /** The imported layers. They are not yet in a composition and have no row. */
  layers: Layer[];
  /** Maps the old ids of imported compositions to their new ids. `layerIds` does the same for layers. */
  compIds: Map<string, string>;
  layerIds: Map<string, string>;
}

export interface CopyOptions {
  /** Ids of compositions to be copied too. Copied layers that show one of them then show its copy. */
  comps?: readonly string[];
  /**
   * New ids for references from copied layers to things that are not copied. Without this option, such references
   * stay unchanged.
   */
  outside?: RefMaps;
  /** Whether the copies count as the same clips as their sources, as the two parts of a cut clip do. */
  piece?: boolean;
}

export interface SplitOptions {
  /** Whether to put the second part on a new row above. */
  newRow?: boolean;
  /** Whether both parts keep showing the same nested composition. Otherwise each part gets its own. */
  shallow?: boolean;
}

export interface LoadOptions {
  /**
   * Rebuilds the media library from the document's list. If omitted, layers are linked to existing media with the
   * same names.
   */
  restoreMedia?(list: MediaMeta[]): void;
  quiet?: boolean;
}

export interface ProjectApi {
  // Creating, opening and deleting compositions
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
  /** Makes a composition the open one without emitting events. Prefer `withComp`. */
  _activate(id: string): void;
  /** Runs synchronous work with another composition open. Emits no events and always restores the previous state. */
  withComp<T>(id: string, work: () => T): T;
  openComp(id: string, options?: OpenOptions): boolean;
  closeComp(): boolean;
  removeComp(id: string): boolean;
  setComp(patch: Partial<Composition>): void;
  _pauseLayer(layer: Layer): void;
  _disposeAll(): void;
  _releaseAll(): void;
  reinitMedia(mediaId: string): void;
  /**
   * Creates the media elements of layers again. With `ids`, only layers that use the media with these ids are
   * included.
   */
  reinitAllMedia(ids?: readonly string[]): void;

  // Adding, placing and changing layers
  makeBase(type: string, name?: string): Layer;
  ensureRt(layer: Layer): void;
  addLayer(type: string, options?: AddLayerOptions): Layer;
  /**
   * Returns the index for new layers: above the given row, or above the selection. Selected sounds are ignored unless
   * the new layers are sounds too.
   */
  insertIndex(aboveRow?: string | null, added?: readonly Layer[]): number;
  placeInRow(layer: Layer, rowId: string): void;
  addMedia(item: MediaItem | CompItem, time?: number, options?: PlaceOptions): Layer | null;
  addCompItem(item: Pick<CompItem, "compId">, time?: number, options?: PlaceOptions): Layer | null;
  /**
   * Adds several items as one undo step and selects them. Starting at `time`, pictures and films follow each other; a
   * sound starts together with the item after it. `place` returns the position of an item, given the layer added
   * before it.
   */
  addInTurn(
    items: readonly (MediaItem | CompItem)[],
    time: number,
    place: (item: MediaItem | CompItem, before: Layer | undefined) => PlaceOptions,
  ): Layer[];
  removeLayers(ids: readonly string[]): void;
  moveLayer(id: string, index: number): void;
  /**
   * Returns copies that aren't in a composition yet. References between the copied layers lead to the copies. Always
   * use this for copying: otherwise copies would share ids with their sources.
   */
  copyLayers(sources: readonly Layer[], options?: CopyOptions): Layer[];
  /**
   * Adds compositions and layers from outside to the project. They get new ids, references among them are updated,
   * and references to anything else are removed. Always use this for imports. Must run inside an edit.
   */
  bringIn(incoming: Incoming): Arrivals;
  _cloneLayer(source: Layer): Layer;
  /** Copies a composition with its layers. Returns the id of the copy; null if the composition doesn't exist. */
  cloneComp(id: string): string | null;
  duplicate(layer: Layer): Layer;
  duplicateAll(layers: readonly Layer[]): Layer[];
  /**
   * Cuts a clip in two and returns the second part. A nested composition is cut too, so that each part has its own.
   */
  split(layer: Layer, time: number, options?: SplitOptions): Layer | null;
  snapLayerTiming(layer: Layer, fps?: number): Layer;
  snapAdjacentCuts(layers: Layer[], fps?: number): void;
  snapAllTiming(): void;
  fit(layer: Layer, mode: string): void;
  setProp(layer: Layer, prop: string, value: PropValue, time?: number): void;
  _byId(id: string): Layer | null;
  layerEnd(layer: Layer): number;

  // Parents of layers, and moving layers into a new composition ("pre-composing")
  canParent(child: Layer, parent: Layer | null): boolean;
  setParent(child: Layer, parent: Layer | null, compensate?: boolean): boolean;
  childrenOf(layer: Layer): Layer[];
  precompose(layers: Layer[], name?: string): Layer | null;
  /**
   * Returns the layers together with all layers that must stay with them, in the order of `all` (default: the open
   * composition).
   */
  withCompanions(layers: readonly Layer[], all?: readonly Layer[]): Layer[];

  // Saving and opening the document, and snapshots for undo
  snapshot(): ProjectSnapshot;
  restore(snapshot: ProjectSnapshot): void;
  _ser(layer: Layer): SavedLayer;
  toJSON(): ProjectJSON;
  loadJSON(json: ProjectJSON | null | undefined, options?: LoadOptions): void;
  /**
   * Converts layers of a file to layers of the program. Layers of unknown types are left out. The runtime data (`rt`)
   * is still empty.
   */
  adoptLayers(saved: readonly SavedLayer[] | undefined): Layer[];
  /** Converts compositions of older files to the current format. Called when projects are opened and imported. */
  upgrade(comps: readonly CompData[]): void;
}

/** Rules that tell which layers must be moved into another composition together. */
export const companionKinds = new OrderedList<Companions>("Lớp đi cùng");

/** Parts of the saved document that belong to features, such as the viewer's zoom positions. */
export const documentSections = new OrderedList<DocumentSection>("Phần của dự án");

/** Conversions for files of older versions. */
export const documentUpgrades = new OrderedList<DocumentUpgrade>("Nâng cấp dự án");

/** Something that moves layers in addition to their keyframes and parents, such as a path that they follow. */
export interface PlaceSource extends Ordered {
  /**
   * Whether the path, bone or other source moves the layer at the moment. Returns false, for example, if the layer
   * was copied to a composition that doesn't contain its path.
   */
  holds(layer: Layer): boolean;
  /**
   * Makes the layer `to` move in the same way as `from`: attaches it to the same path or bone. Both layers have the
   * same property values. `from` may be a copy of a layer's record.
   */
  handOn(from: Readonly<Layer>, to: Layer): void;
  /**
   * Detaches the layer from this source but doesn't change the layer's property values. `model/project/carriers.ts`
   * then corrects the values, so that the picture stays in place.
   */
  release(layer: Layer): void;
}

export const placeSources = new OrderedList<PlaceSource>("Nguồn vị trí");

/**
 * Something besides a parent to which a layer can be attached, such as a bone. If the layer has parents, the topmost
 * parent is the one that is attached.
 */
export interface FrameSource extends PlaceSource {
  /**
   * Returns the transform of the bone (or other source) to which the layer is attached at time `t`; null if the layer
   * isn't attached.
   */
  matrix(layer: Layer, t: number): Matrix | null;
  /**
   * Returns the layer that owns the bone to which `layer` is attached, for example a skeleton; null if the layer
   * isn't attached.
   */
  carrier(layer: Layer): Layer | null;
}

/**
 * Everything besides parents to which layers can be attached, such as bones. Edits that create a layer from another
 * one, move it to another composition or detach it must use the functions of `carriers.ts`.
 */
export const frameSources = new OrderedList<FrameSource>("Khung gốc");

/** Keyframes that a layer has taken over from another layer. */
export interface Inheritance {
  from: Readonly<Layer>;
  prop: string;
  /** Property of the new layer that contains the keyframes now. In the layer `from` they belong to `prop`. */
  own: string;
  keys: Keyframe[];
}

/** Updates data of a layer that is relative to its parent or bone, whenever the layer gets another parent or bone. */
export interface Reframed extends Ordered {
  /**
   * Called after the layer has got another parent or bone and its keyframes were converted. `frame` is the transform
   * from the old reference frame to the new one.
   */
  run(layer: Layer, frame: Matrix): void;
  /** Called after the anchor point and the positions have moved by `by`, while the picture stayed in place. */
  moved?(layer: Layer, by: Pair): void;
  /**
   * Whether the layer can keep the movements of these former parents as separate movements. If no registered entry
   * returns true, the movements are converted to keyframes of the layer's own position, scale and rotation.
   */
  keepsApart?(parents: readonly Layer[]): boolean;
  /** Called after keyframes of other layers, such as former parents, were copied to the layer. */
  gotKeys?(layer: Layer, keys: readonly Inheritance[]): void;
  /** Called after keyframes were added that replace the movement of the layer's former parents. */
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
    /**
     * The bitmap of a drawing layer has changed. If `box` is given, only the pixels inside this box have changed.
     * Always emit this event after drawing, or the change won't be saved.
     */
    "layer:pixels": { id: string; box?: Box };
  }
}

/** Operations on the document. The files of `model/project/` add the functions. */
export const Project = {} as ProjectApi;
App.Project = Project;
