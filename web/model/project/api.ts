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
import type { PlaceProp } from "./standing";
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
   * Id of the composition that the user is editing. The viewer may show another composition in which this one is
   * nested. Change `openId` with `openComp` or `withComp`.
   */
  openId: string;
  /**
   * The composition that is being drawn or computed at the moment, if it isn't the open one. This may be a temporary
   * composition that isn't part of the document.
   */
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
  readonly sel: readonly string[];
  /** Returns the runtime data (`rt`) of every layer. */
  runtimes(): Iterable<LayerRuntime>;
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
  /** All compositions of the document except the root composition. */
  comps?: SavedComp[];
  openPath?: string[];
  [section: string]: unknown;
}

/** A part of the saved document that belongs to a feature. The section's id is its key in the document. */
export interface DocumentSection<T = unknown> extends Ordered {
  /** Returns the feature's data, which are then stored in the document; undefined if there is nothing to store. */
  save(): T | undefined;
  /**
   * Called after a project was created or opened. `value` contains the data of this feature that were saved with the
   * project; undefined if there are none.
   */
  load(value: T | undefined): void;
  /**
   * Called when another project is imported into the open one. Adds the feature's saved data from the imported
   * project to those of the open project.
   */
  merge?(value: T | undefined): void;
  /**
   * Set if the feature must receive its data last, after all other features have been loaded and the events for the
   * new document were emitted.
   */
  late?: boolean;
}

/** Converts compositions of older files to the current format before anything else uses them. */
export interface DocumentUpgrade extends Ordered {
  run(comps: readonly CompData[]): void;
}

/** Defines layers that must stay together, such as a skeleton and the layers attached to its bones. */
export interface Companions extends Ordered {
  /**
   * `gathered` contains layers that are about to be moved into another composition. Returns further layers that must
   * be moved together with them. `all` contains all layers of their composition.
   */
  of(gathered: ReadonlySet<Layer>, all: readonly Layer[]): Iterable<Layer>;
  /** Whether the layers that `of` returns are also copied when the user copies the `gathered` layers. */
  copied?: boolean;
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
   * Whether the layer must end before the composition does, even if the layer then gets short. A layer that would
   * begin on the last frame begins half a second earlier. Without this option, a layer near the end makes the
   * composition longer.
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
  /**
   * New ids of media: maps each media id in the imported data to the id in this project. `Media.bringIn` returns this
   * map.
   */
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
  /**
   * Ids of compositions that are copied together with the layers. If a copied layer shows one of them, it shows the
   * copy instead.
   */
  comps?: readonly string[];
  /** Whether the copied compositions are hidden from the user. They then keep their names. */
  hidden?: boolean | undefined;
  /**
   * New ids for references from copied layers to things that are not copied. Without this option, such references
   * stay unchanged.
   */
  outside?: RefMaps;
  /**
   * Set if the copy is the second part of a clip that is being cut. Copied keyframes usually lose their connection to
   * a ready-made motion on the timeline. In the second part of a cut clip, they keep it.
   */
  piece?: boolean;
}

/** Options for cutting a clip in two (`Project.split`). */
export interface SplitOptions {
  /** Whether to put the second part of the cut clip on a new timeline row, above the first part. */
  newRow?: boolean;
  /**
   * Whether both parts of the cut clip go on showing the same nested composition. Otherwise each part gets its own
   * copy.
   */
  shallow?: boolean;
}

export interface LoadOptions {
  /**
   * Called with the project's list of media, to rebuild the media library. Without this function, the library stays
   * as it is, and the layers use the media in it that have the same names.
   */
  restoreMedia?(list: MediaMeta[]): void;
  quiet?: boolean;
}

export interface ProjectApi {
  // Creating, opening and deleting compositions
  defaultComp(): Composition;
  /** Reads the settings of a composition from a file and repairs invalid values. */
  adoptComp(raw?: Partial<Composition> | null): Composition;
  /** Returns the shortest allowed duration of a composition in seconds. */
  minDuration(comp?: Composition): number;
  newProject(): void;
  /** Returns the layers of all compositions except hidden copies (`comp.hidden`). */
  allLayers(): Layer[];
  getCompData(id: string | null | undefined): CompData | null;
  /**
   * Returns all compositions, the open one first. Hidden copies (`comp.hidden`), which only exist to restore layers
   * later, are left out: nothing may list, count, name or follow them.
   */
  allComps(): (CompData & { id: string })[];
  /**
   * Returns all compositions that belong to the document. Those with `comp.hidden` come last. Only for work on the
   * document as a whole, such as saving it, freeing its memory or choosing unused ids.
   */
  storedComps(): (CompData & { id: string })[];
  /** Returns the layers of all compositions that belong to the document, including those with `comp.hidden`. */
  storedLayers(): Layer[];
  /** Returns the number in an id, for example 12 for "L12". */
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
  /**
   * Moves layers into a new composition, and returns the layer that shows it. If these are all layers of one part of a
   * cut scene, the new composition also gets back what the cut has taken. `pictures`: not then, because the layers are
   * the pictures of a switch layer, to which no others may be added.
   */
  precompose(layers: Layer[], name?: string, options?: { pictures?: boolean }): Layer | null;
  /**
   * Returns the layers together with all layers that belong to them, such as a skeleton and the layers attached to
   * its bones. They must always be moved to another composition together. The order is that of `all` (default: the
   * open composition). With `copied`, only adds layers without which copies of the others would look different.
   */
  withCompanions(layers: readonly Layer[], all?: readonly Layer[], options?: { copied?: boolean }): Layer[];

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
   * Whether the layer is moved by a path, bone or other object of this kind. Returns false, for example, if the layer
   * was copied to a composition that doesn't contain its path.
   */
  holds(layer: Layer): boolean;
  /**
   * Attaches the layer `to` to the same path or bone as `from`. Both layers must already have the same position,
   * scale and rotation. `from` may also be an old copy of a layer's data.
   */
  handOn(from: Readonly<Layer>, to: Layer): void;
  /**
   * Detaches the layer from its path or bone. The layer's position, scale and rotation stay unchanged; the caller
   * must correct them if the picture has to stay in place.
   */
  release(layer: Layer): void;
  /**
   * The property `prop` of `layer` may change because another layer is moved, scaled or rotated. Returns this other
   * layer at time `t`, such as the one whose path `layer` follows.
   */
  carrier?(layer: Layer, t: number, prop: PlaceProp): Layer | null;
}

export const placeSources = new OrderedList<PlaceSource>("Nguồn vị trí");

/**
 * Describes objects other than parent layers to which a layer can be attached, for example the bones of a skeleton.
 * The position of an attached layer is relative to such an object, its "frame" of reference. While a layer has a
 * parent, it follows only the parent.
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
 * The kinds of things, besides parent layers, to which layers can be attached, such as bones. Each of them provides the
 * frame of coordinates in which an attached layer is placed. Edits that detach or replace such layers, or move them to
 * another composition, must use the functions of `carriers.ts`.
 */
export const frameSources = new OrderedList<FrameSource>("Khung gốc");

/** Keyframes that a layer has taken over from another layer. */
export interface Inheritance {
  /** The layer from which the keyframes were copied. */
  from: Readonly<Layer>;
  /** Name of the original property in the layer `from`. */
  prop: string;
  /** Name of the property that has received the copies. It may differ from `prop`. */
  own: string;
  /** The copies. */
  keys: Keyframe[];
}

/** Updates data of a layer that is relative to its parent or bone, whenever the layer gets another parent or bone. */
export interface Reframed extends Ordered {
  /**
   * Called after the layer has got another parent or bone and its keyframes were converted. `frame` is the transform
   * from the old reference frame to the new one.
   */
  run(layer: Layer, frame: Matrix): void;
  /**
   * Called after the layer's anchor point was moved. So that the picture stays in place, the layer's position was
   * changed by `by`, in pixels.
   */
  moved?(layer: Layer, by: Pair): void;
  /**
   * Called when a layer loses its `parents` but must go on moving like them. Returns true if the layer must store
   * copies of the parents' keyframes separately, for example because they belong to a ready-made motion. Otherwise, the
   * movement is added to the layer's own position, scale and rotation.
   */
  keepsApart?(parents: readonly Layer[]): boolean;
  /**
   * Called after the layer has received copies of other layers' keyframes, for example those of its former parents, so
   * that it goes on moving like them.
   */
  gotKeys?(layer: Layer, keys: readonly Inheritance[]): void;
  /**
   * Called after the values of keyframes were multiplied by `factors`, one for each component, such as width and
   * height.
   */
  grew?(keys: readonly Keyframe[], factors: readonly number[]): void;
  /**
   * Called after a layer was detached from its `parents` and has taken over their movement. `added` contains the
   * keyframes that were added to the layer for this.
   */
  tookOver?(layer: Layer, parents: readonly Layer[], added: readonly Keyframe[]): void;
}

/**
 * Features register functions here to update their own data when a layer is attached to another parent or bone, or is
 * detached from its parent or bone.
 */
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
