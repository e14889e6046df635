import { App } from "../../core/app";
import type { Layer } from "../../core/records";

/**
 * Settings of inverse kinematics for two segments, such as upper arm and forearm. The segments bend so that the end
 * of the chain reaches the target layer. The lower segment stores this record.
 */
export interface IKData {
  /** False switches inverse kinematics off. Records without this field count as switched on. */
  on: boolean;
  /**
   * Ids of three layers: the upper segment, the hand or foot at the end of the limb, and the target that the end
   * follows.
   */
  upper: string | null;
  end: string | null;
  target: string | null;
  /**
   * Where the limb ends if it has no hand or foot (`end`), in the coordinates of the lower segment. When a hand is
   * deleted, its place is stored here, so that the limb doesn't move. Null if the limb never needed this.
   */
  tip: [number, number] | null;
  /**
   * If true, the elbow or knee bends in the opposite direction. If false, it bends as in the pose that the user has
   * given the limb.
   */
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
    /**
     * Id of the lower segment of an inverse kinematics chain, such as the forearm. Only set on the upper segment,
     * such as the upper arm.
     */
    ikLower?: string;
  }
}

/**
 * Inverse kinematics for chains of two layers, such as upper arm and forearm. The layers are rotated so that the end
 * of the chain follows a target layer.
 */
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
  /**
   * Writes the pose that inverse kinematics calculates at the playhead as rotation keyframes. `lower` is the lower
   * segment of the limb, such as the forearm.
   */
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
