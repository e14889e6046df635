import { App } from "../../core/app";
import type { Point } from "../../core/geometry";
import type { CompData, Composition, Layer, Matrix } from "../../core/records";

/** Describes which nested composition is edited while the outer composition stays visible. */
export interface InplaceState {
  /** Id of the displayed (outer) composition. */
  hostId: string;
  /** Ids of the layers that lead to the edited composition, starting with the layer in the displayed one. */
  chain: string[];
  childId: string;
  /** Whether this state only lasts for one call, for example while the timeline lists nested layers. */
  temp?: boolean;
}

export interface InplaceLink {
  layer: Layer;
  /** Id of the composition that contains the layer. */
  compId: string;
}

export interface InplaceChain {
  links: InplaceLink[];
  /** Id of the innermost composition, which the last layer of `links` shows. */
  childId: string;
}

export interface InplaceMatrix {
  key: string;
  /** Transform from the edited to the displayed composition. */
  m: Matrix;
  inv: Matrix;
}

/**
 * Editing in place: the user sees one composition and edits another one that is nested in it. The edited composition
 * is always the open one, and `App.state.time` is its time. If `st` is null, the displayed composition is also the
 * edited one.
 */
export interface InplaceApi {
  /** Tells which nested composition the user is editing inside its outer one; null if there is none. */
  st: InplaceState | null;
  /** Maximum depth to which nested compositions can be unfolded in the timeline. */
  readonly MAXD: number;
  /** Whether the layer shows a nested composition, which can then be edited while the outer one stays visible. */
  isHost(layer: Layer): boolean;
  /** Whether the timeline shows the layers of the nested composition below this layer. */
  isOpen(layer: Layer): boolean;
  toggle(layer: Layer): void;
  /**
   * Finds the layers whose ids are in `chain`. Returns null if a layer or composition no longer exists, or if the
   * chain contains a loop.
   */
  resolve(hostId: string, chain: readonly string[] | undefined): InplaceChain | null;
  /**
   * Returns the time of the outermost composition minus the time of the innermost one, in seconds. `links` lead from
   * one to the other.
   */
  offOf(links: readonly InplaceLink[]): number;
  /** Whether the user is editing a nested composition while the outer one stays visible. */
  active(): boolean;
  /** Returns the displayed composition's time minus the edited composition's time, in seconds. */
  off(): number;
  /** Converts a time of the edited composition (default: the playhead) to a time of the displayed one. */
  hostTime(t?: number): number;
  /** Returns the displayed composition with its layers. */
  hostData(): CompData;
  dispComp(): Composition;
  /** Returns the ids of the layers that lead to the edited composition, joined by commas. */
  ctxKey(): string;
  /** Whether a timeline row belongs to the edited composition. */
  rowInCtx(row: HTMLElement): boolean;
  /** Returns the transform from the edited to the displayed composition; null if the user isn't editing in place. */
  matrix(): InplaceMatrix | null;
  toHost(x: number, y: number): Point;
  toChild(x: number, y: number): Point;
  /** Marks the cached transform (see `matrix`) as outdated. Call this after a change that may affect it. */
  bump(): void;
  /**
   * Runs `work` with another composition open at a given time. Emits no events and always restores the previous
   * state.
   */
  _run<T>(compId: string, time: number, state: InplaceState | null, work: () => T): T | undefined;
  /** Runs `work` with the displayed composition open at its own time. */
  asHost<T>(work: () => T): T;
  /**
   * Runs `work` with a nested composition open: the one to which the layers in `chain` lead from the composition
   * `hostId`. Does nothing if that composition doesn't exist.
   */
  inChild<T>(hostId: string, chain: readonly string[], hostTime: number, work: () => T): T | undefined;
  /**
   * Starts editing a nested composition: the one to which the layers in `chain` lead from the composition `hostId`.
   * Returns false if the nested composition no longer exists or `hostId` isn't displayed.
   */
  enter(hostId: string, chain: readonly string[]): boolean;
  /**
   * Stops editing the nested composition and opens the outer one, which the viewer displays. With `silent`, no events
   * are emitted, so the caller must emit them.
   */
  exit(silent?: boolean): boolean;
  /**
   * Runs `replace`, which restores an earlier document, then continues editing the nested composition if it still
   * exists.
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
     * The user has started or stopped editing a nested composition inside its outer one, or has moved on to another
     * nested composition.
     */
    "inplace:changed": { on: boolean; st: InplaceState | null };
    "inplace:toggled": { id: string; open: boolean };
  }
}

/**
 * Editing of nested compositions while the outer one stays visible. The files of `model/inplace/` add the functions.
 */
export const Inplace = { st: null, MAXD: 4 } as Partial<InplaceApi> as InplaceApi;
App.Inplace = Inplace;
