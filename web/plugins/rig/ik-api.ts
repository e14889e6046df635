import { App } from "../../core/app";
import type { Layer } from "../../core/records";

/**
 * Inverse kinematics for two segments, such as upper arm and forearm. The segments bend so that the end of the chain
 * reaches the target layer. This record belongs to the lower segment.
 */
export interface IKData {
  /** Inverse kinematics is switched off only if this is exactly false. */
  on: boolean;
  upper: string | null;
  end: string | null;
  target: string | null;
  /** If there is no end layer: the tip of the lower segment, in its own coordinates. */
  tip: [number, number] | null;
  /** Whether the chain bends to the opposite side. */
  flip: boolean;
}

/**
 * The layers of a chain: the upper segment (`a`), the lower segment (`b`) and the end (`c`), for example upper arm,
 * forearm and hand.
 */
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
    /** Id of the lower segment. Only set on the upper segment. */
    ikLower?: string;
  }
}

/** Inverse kinematics: chains of two segments whose end follows a target layer. */
export interface IKApi {
  /**
   * Returns the layer to move when the user drags `layer`: the target layer if inverse kinematics moves `layer`, else
   * `layer` itself.
   */
  redirect(layer: Layer): Layer;
  create(options?: { layers?: Layer[] }): (Segments & { target: Layer }) | null;
  remove(lower: Layer, delTarget?: boolean): void;
  /**
   * Returns the angles in degrees by which the upper segment (`da`) and the lower segment (`db`) are rotated in
   * addition to their own rotation.
   */
  solve(lower: Layer, t?: number): { da: number; db: number } | null;
  chainOf(lower: Layer, t?: number): IKChain | null;
  setFlip(lower: Layer, value: boolean): void;
  setOn(lower: Layer, value: boolean): void;
  /** Converts the present pose into rotation keyframes at the playhead. */
  bake(lower: Layer): void;
  pickChain(layers: readonly Layer[]): Segments | null;
}

declare module "../../core/app" {
  interface Namespaces {
    IK?: IKApi;
  }
}

/** Inverse kinematics: chains of two segments whose end follows a target layer. */
export const IK = {} as IKApi;
App.IK = IK;
