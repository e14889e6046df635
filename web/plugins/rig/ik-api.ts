import { App } from "../../core/app";
import type { Layer } from "../../core/records";

/** Two segments that bend so that the end of the chain reaches a target layer; kept by the lower segment. */
export interface IKData {
  /** Only false switches it off. */
  on: boolean;
  upper: string | null;
  end: string | null;
  target: string | null;
  /** Without an end layer: the far tip of the lower segment, in its own coordinates. */
  tip: [number, number] | null;
  /** Bends to the other side. */
  flip: boolean;
}

/** Upper arm, forearm and hand, or thigh, shin and foot. */
export interface Segments {
  a: Layer;
  b: Layer;
  c: Layer | null;
}

export interface IKChain extends Segments {
  target: Layer | null;
  k: IKData;
}

declare module "../../core/records" {
  interface Layer {
    ik?: IKData;
    /** On the upper segment: the lower one. */
    ikLower?: string;
  }
}

/** Chains of two segments that bend towards a target. */
export interface IKApi {
  /** The layer to move instead of one that a chain bends. */
  redirect(layer: Layer): Layer;
  create(options?: { layers?: Layer[] }): (Segments & { target: Layer }) | null;
  remove(lower: Layer, delTarget?: boolean): void;
  /** By how many degrees the segments turn on top of their own rotation. */
  solve(lower: Layer, t?: number): { da: number; db: number } | null;
  chainOf(lower: Layer, t?: number): IKChain | null;
  setFlip(lower: Layer, value: boolean): void;
  setOn(lower: Layer, value: boolean): void;
  /** Writes the solved pose as rotation keyframes at the playhead. */
  bake(lower: Layer): void;
  pickChain(layers: readonly Layer[]): Segments | null;
}

declare module "../../core/app" {
  interface Namespaces {
    IK?: IKApi;
  }
}

/** Chains of two segments that bend towards a target. */
export const IK = {} as IKApi;
App.IK = IK;
