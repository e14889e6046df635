import { App } from "../../core/app";
import type { ToolEvent } from "../../core/defs";
import type { Pair, Point } from "../../core/geometry";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Layer, LayerSize } from "../../core/records";

/** A pin that deforms a layer's picture. Coordinates are pixels of the picture, measured from its centre. */
export interface PuppetPin {
  id: string;
  /** The number that the user sees. It is also the pin's position in a chain of joints. */
  n: number;
  rest: Pair;
  /** Position without keyframes. This is the static value of the property `pin:<id>`. */
  pos: Pair;
  joint?: true;
}

export interface PuppetData {
  pins: PuppetPin[];
  density: number;
  expand: number;
  stiffness: number;
  showMesh: boolean;
  nextN: number;
  jointSoft?: number;
  /** Inverse kinematics is off only if this is exactly false. */
  ik?: boolean;
  hardJoint?: boolean;
  hardZone?: number;
  /**
   * Position of the original picture if the bitmap was enlarged since the pins were set. The picture inside it is
   * deformed as before.
   */
  frame?: LayerSize;
}

/** A feature that can control pins, such as a recording. */
export interface PinSource extends Ordered {
  /**
   * Returns the pin's position, or nothing if this source doesn't control the pin. `value` returns the position from
   * the keyframes.
   */
  at(layer: Layer, pin: PuppetPin, t: number, value: () => Pair): Pair | null | undefined;
}
export const pinSources = new OrderedList<PinSource>("Ghim");

declare module "../../core/records" {
  interface Layer {
    puppet?: PuppetData;
  }

  interface LayerRuntime {
    pinSel?: string | null;
  }
}

/** The original positions of points that are deformed. */
export interface Points {
  n: number;
  rx: ArrayLike<number>;
  ry: ArrayLike<number>;
}

/** Four numbers per pin: x and y of the original position, then of the present one. */
export type Pins = Float64Array;

/** Receives two numbers per deformed point: x and y. */
export type Output = Float32Array | Float64Array;

/** Triangles that cover the opaque part of a picture. */
export interface PuppetMesh {
  /** Size of the picture for which the mesh was built. */
  w: number;
  h: number;
  /** Side of a cell in pixels. */
  cell: number;
  /** Number of vertices. */
  n: number;
  /** Original position of each vertex, measured from the picture's centre. */
  rx: Float32Array;
  ry: Float32Array;
  /** Original position of each vertex, measured from the top left corner. */
  u: Float32Array;
  v: Float32Array;
  /** Three vertex indexes per triangle. */
  idx: Uint32Array;
}

/** Deforms layers with pins. */
export interface PuppetApi {
  /**
   * Prepares everything that drawing the layer needs at a time. Calling it early avoids a delay in the first frame.
   */
  warm(layer: Layer, t: number): void;
  /** Whether the graphics card may be used. */
  useGL: boolean;
  pinSources: OrderedList<PinSource>;
  glAvailable(): boolean;
  supported(layer: Layer): boolean;
  /** Returns the layer's record, and creates it if necessary. */
  ensure(layer: Layer): PuppetData;
  findPin(layer: Layer, id: string): PuppetPin | null;
  /** Removes pins with their keyframes, expressions and links. Call this inside an edit. */
  removePins(layer: Layer, gone: readonly PuppetPin[]): void;
  hitPin(layer: Layer, event: ToolEvent): PuppetPin | null;
  hasJoint(data: PuppetData): boolean;
  hardZone(data: PuppetData): number;
  pinNow(layer: Layer, pin: PuppetPin, t: number): Pair;
  /**
   * Returns the mesh with the present positions of its vertices (x and y). The result is valid until the next call.
   *
   * Returns null if there are no pins, and no mesh if no pin has moved. Without a picture, the mesh covers the whole
   * layer.
   */
  computeDeform(
    layer: Layer,
    t: number,
    picture: CanvasImageSource | null,
    size: LayerSize,
  ): { mesh: null } | { mesh: PuppetMesh; out: Float32Array } | null;
  /** Converts a point of the deformed layer into the original picture. Returns null if the layer isn't deformed. */
  toRest(layer: Layer, t: number, lx: number, ly: number): Point | null;
  /**
   * Converts points of the original picture into the deformed layer. `points` contains alternating x and y values and
   * is changed. Returns false if the layer isn't deformed.
   */
  fromRest(layer: Layer, t: number, points: Float64Array): boolean;
  /** Returns the original position of a point that now appears at (qx, qy). */
  restFor(layer: Layer, t: number, qx: number, qy: number): Pair;
  /** Moves a pin together with the joint before it. Returns false if the pin has no joint to move. */
  pinIK(layer: Layer, pin: PuppetPin, target: Pair, t: number): boolean;
  skin(mesh: Points, pins: Pins, pinCount: number, softness: number, out: Output): Output;
  skinHard(mesh: Points, pins: Pins, pinCount: number, zone: number, out: Output): Output;
  /** Discards the mesh. It is rebuilt when it is needed again. */
  dropMesh(layer: Layer): void;
  /** Adds keyframes at the playhead for all pins of the selected layers. Returns their number. */
  keyAll(): number;
}

declare module "../../core/app" {
  interface Namespaces {
    Puppet?: PuppetApi;
  }
}

/** Deforms layers with pins. */
export const Puppet = { useGL: true, pinSources } as unknown as PuppetApi;
App.Puppet = Puppet;
