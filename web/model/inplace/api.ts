import { App } from "../../core/app";
import type { Point } from "../../core/geometry";
import type { CompData, Composition, Layer, Matrix } from "../../core/records";

/** Describes which nested composition is edited while the outer composition stays visible. */
export interface InplaceState {
  /** Id of the displayed (outer) composition. */
  hostId: string;
  /**
   * Ids of the layers in which the edited composition is nested, the outermost first. Each of these layers shows the
   * composition that contains the next layer.
   */
  chain: string[];
  /** Id of the nested composition that the user is editing. */
  childId: string;
  /**
   * True if the user isn't really editing the nested composition. The program only opens it for a moment, for example
   * to list its layers in the timeline.
   */
  temp?: boolean;
}

export interface InplaceLink {
  layer: Layer;
  /** Id of the composition that contains the layer. */
  compId: string;
}

export interface InplaceChain {
  /** The layers in which a composition is nested, the outermost first. */
  links: InplaceLink[];
  /** Id of the nested composition. The last layer in `links` shows it. */
  childId: string;
}

export interface InplaceMatrix {
  key: string;
  /** Transform from the nested composition that the user is editing to the outer one that the viewer shows. */
  m: Matrix;
  inv: Matrix;
}

/**
 * Editing in place: the user sees one composition and edits another one that is nested in it. The edited composition
 * is always the open one, and `App.state.time` is its time. If `st` is null, the displayed composition is also the
 * edited one.
 */
export interface InplaceApi {
  /**
   * Tells which nested composition the user is editing while the viewer shows the outer one; null if there is none.
   */
  st: InplaceState | null;
  /** Maximum depth to which nested compositions can be unfolded in the timeline. */
  readonly MAXD: number;
  /** Whether the layer shows a nested composition, which can then be edited while the outer one stays visible. */
  isHost(layer: Layer): boolean;
  /** Whether the layer is unfolded in the timeline, so that the timeline also shows the layers nested in it. */
  isOpen(layer: Layer): boolean;
  toggle(layer: Layer): void;
  /**
   * Finds nested layers by their ids. The first id in `chain` is that of a layer in the composition `hostId`; each
   * further layer lies in the composition that the layer before it shows. Returns null if a layer or composition no
   * longer exists, or if a composition contains itself.
   */
  resolve(hostId: string, chain: readonly string[] | undefined): InplaceChain | null;
  /**
   * Returns the time offset of a nested composition: how many seconds must be added to a time in it to get the time in
   * the outer one. `links` are the layers in which the composition is nested, the outermost first.
   */
  offOf(links: readonly InplaceLink[]): number;
  /** Whether the user is editing a nested composition while the outer one stays visible. */
  active(): boolean;
  /**
   * Returns the time offset of the nested composition that the user is editing: how many seconds must be added to a
   * time in it to get the time in the outer composition that the viewer shows.
   */
  off(): number;
  /**
   * Converts a time (default: the playhead's) in the nested composition that the user is editing to a time in the
   * outer composition that the viewer shows.
   */
  hostTime(t?: number): number;
  /**
   * Returns the composition that the viewer shows, with its layers. While the user edits a nested composition, this
   * is the outer one.
   */
  hostData(): CompData;
  /** Returns the settings of the composition that the viewer shows. */
  dispComp(): Composition;
  /**
   * Returns a text that identifies the nested composition that the user is editing: the ids of the layers in which it
   * is nested, joined by commas.
   */
  ctxKey(): string;
  /** Whether a timeline row belongs to the composition that the user is editing. */
  rowInCtx(row: HTMLElement): boolean;
  /**
   * Returns the transform from the nested composition that the user is editing to the outer one that the viewer
   * shows; null if the user isn't editing a nested composition.
   */
  matrix(): InplaceMatrix | null;
  /** Converts a point of the edited nested composition to the same point in the outer one. */
  toHost(x: number, y: number): Point;
  /** Converts a point of the outer composition to the same point in the edited nested one. */
  toChild(x: number, y: number): Point;
  /**
   * Clears the cached transform between the nested composition that the user is editing and the outer one. Call this
   * after every change that may affect the transform.
   */
  bump(): void;
  /**
   * Runs `work` as if the composition `compId` were open and the playhead were at `time`. Emits no events and always
   * restores the previous state.
   */
  _run<T>(compId: string, time: number, state: InplaceState | null, work: () => T): T | undefined;
  /** Runs `work` as if the user were editing the composition that the viewer shows, not one that is nested in it. */
  asHost<T>(work: () => T): T;
  /**
   * Runs `work` as if a nested composition were open. `chain` contains the ids of the layers in which it is nested,
   * beginning with a layer of the composition `hostId`. Does nothing if one of these layers doesn't exist.
   */
  inChild<T>(hostId: string, chain: readonly string[], hostTime: number, work: () => T): T | undefined;
  /**
   * Lets the user edit a nested composition while the viewer goes on showing the outer one (`hostId`). `chain`
   * contains the ids of the layers in which the composition is nested, the outermost first. Returns false if one of
   * them no longer exists, or if the viewer shows another composition.
   */
  enter(hostId: string, chain: readonly string[]): boolean;
  /**
   * Stops editing the nested composition and opens the outer one, which the viewer displays. With `silent`, no events
   * are emitted, so the caller must emit them.
   */
  exit(silent?: boolean): boolean;
  /**
   * Calls `replace`, which restores an earlier document, and then lets the user go on editing the nested composition if
   * it still exists. `selection`: ids of the layers that are selected then.
   */
  _through<T>(selection: readonly string[], replace: () => T): T;
  _emit(): void;
}

declare module "../../core/records" {
  interface Layer {
    /** Whether the timeline shows the layers of the nested composition. Never false: the field is deleted instead. */
    ipx?: boolean;
  }
}

declare module "../../core/app" {
  interface Namespaces {
    Inplace: InplaceApi;
  }
}

declare module "../../core/events" {
  interface Events {
    /**
     * The user has started or stopped editing a nested composition while the viewer shows the outer one, or has
     * changed to another nested composition.
     */
    "inplace:changed": { on: boolean; st: InplaceState | null };
    /** The user has shown or hidden, in the timeline, the layers of a nested composition. */
    "inplace:toggled": { id: string; open: boolean };
  }
}

/**
 * Editing of nested compositions while the viewer shows the outer one. `st` tells which composition is being edited;
 * null if none. The timeline can show nested layers down to the depth `MAXD`.
 */
export const Inplace = { st: null, MAXD: 4 } as Partial<InplaceApi> as InplaceApi;
App.Inplace = Inplace;
