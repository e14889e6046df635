import { App } from "../../core/app";
import type { Point } from "../../core/geometry";
import type { CompData, Composition, Layer, Matrix } from "../../core/records";

/** Which nested composition is edited inside the picture of another one. */
export interface InplaceState {
  /** The composition on show. */
  hostId: string;
  /** The layers through which the edited one is reached, the one of the shown composition first. */
  chain: string[];
  childId: string;
  /** Set for the length of one call only, as the timeline does to list nested layers. */
  temp?: boolean;
}

export interface InplaceLink {
  layer: Layer;
  /** The composition that holds the layer. */
  compId: string;
}

export interface InplaceChain {
  links: InplaceLink[];
  /** The composition at the end. */
  childId: string;
}

export interface InplaceMatrix {
  key: string;
  /** From the edited composition to the one on show. */
  m: Matrix;
  inv: Matrix;
}

/**
 * Where the user works: the composition on show, the edited one, their times and the way between them. The edited one
 * is always the open composition, and `App.state.time` is its time. Both are the same unless `st` is set.
 */
export interface InplaceApi {
  /** Null while the open composition is the one on show. */
  st: InplaceState | null;
  /** How deep nested compositions unfold in the timeline. */
  readonly MAXD: number;
  /** The layer shows a composition, which can be edited in place. */
  isHost(layer: Layer): boolean;
  /** The timeline lists the layers of the composition below the layer. */
  isOpen(layer: Layer): boolean;
  toggle(layer: Layer): void;
  /** Null when a layer or composition on the way is gone, or the way leads in a circle. */
  resolve(hostId: string, chain: readonly string[] | undefined): InplaceChain | null;
  /** Time at the start of the chain = time at its end + offset. */
  offOf(links: readonly InplaceLink[]): number;
  /** The user edits in place. */
  active(): boolean;
  /** Time on show = time of the edited composition + offset. */
  off(): number;
  /** A time of the edited composition, the playhead unless given, in the one on show. */
  hostTime(t?: number): number;
  /** What is on show. */
  hostData(): CompData;
  dispComp(): Composition;
  /** The layers through which the edited composition was entered, joined by commas. */
  ctxKey(): string;
  /** The timeline's row belongs to the edited composition. */
  rowInCtx(row: HTMLElement): boolean;
  /** Null when the edited composition is the one on show. */
  matrix(): InplaceMatrix | null;
  toHost(x: number, y: number): Point;
  toChild(x: number, y: number): Point;
  /** Something has changed on which the matrix depends. */
  bump(): void;
  /** Runs with another composition open at that time, without events; always switches back. */
  _run<T>(compId: string, time: number, state: InplaceState | null, work: () => T): T | undefined;
  /** Runs with the composition on show open at its time. */
  asHost<T>(work: () => T): T;
  /** Runs with the composition at the end of the chain open; not at all when there is none. */
  inChild<T>(hostId: string, chain: readonly string[], hostTime: number, work: () => T): T | undefined;
  /** Edits the composition at the end of the chain. False when it is gone or its host is not on show. */
  enter(hostId: string, chain: readonly string[]): boolean;
  /** Opens the composition on show again. `silent`: the caller announces what follows. */
  exit(silent?: boolean): boolean;
  /** Runs what replaces the document by an earlier state of it, then goes on editing in place if that is still there. */
  _through<T>(selection: readonly string[], replace: () => T): T;
  _emit(): void;
}

declare module "../../core/records" {
  interface Layer {
    /** The timeline lists the layers of the nested composition. Never false. */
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
    /** Editing in place has begun, ended or gone elsewhere. */
    "inplace:changed": { on: boolean; st: InplaceState | null };
    "inplace:toggled": { id: string; open: boolean };
  }
}

/** Implemented by the files of `model/inplace/`. */
export const Inplace = { st: null, MAXD: 4 } as Partial<InplaceApi> as InplaceApi;
App.Inplace = Inplace;
