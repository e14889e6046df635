import { App } from "../../core/app";
import type { ToolEvent } from "../../core/defs";
import type { Pair, Point } from "../../core/geometry";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Layer, LayerSize } from "../../core/records";

/** Coordinates are those of the layer: pixels of the picture from its centre. */
export interface PuppetPin {
  id: string;
  /** The number that the user sees, and the place in the chain of joints. */
  n: number;
  rest: Pair;
  /** The static value of the property `pin:<id>`. */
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
  /** Only false switches it off. */
  ik?: boolean;
  hardJoint?: boolean;
  hardZone?: number;
  /** Where the picture lay that the pins were set on, since its bitmap has got another frame: there it bends as before. */
  frame?: LayerSize;
}

/** Where a pin is driven from. */
export interface PinSource extends Ordered {
  /** The pin's place, or nothing when the source does not drive it. `value` is the keyed one. */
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

/** Points at rest that a deformation moves. */
export interface Points {
  n: number;
  rx: ArrayLike<number>;
  ry: ArrayLike<number>;
}

/** Four numbers for each pin: where it rests and where it is now. */
export type Pins = Float64Array;

/** The two numbers for each point that a deformation writes. */
export type Output = Float32Array | Float64Array;

/** Triangles over the opaque part of a picture. */
export interface PuppetMesh {
  /** The picture's size that it was built for. */
  w: number;
  h: number;
  /** The edge of a cell. */
  cell: number;
  /** How many vertices it has. */
  n: number;
  /** Where each vertex rests, from the picture's centre. */
  rx: Float32Array;
  ry: Float32Array;
  /** The same from the top left corner. */
  u: Float32Array;
  v: Float32Array;
  /** Three vertices for each triangle. */
  idx: Uint32Array;
}

/** Bending layers by pins. */
export interface PuppetApi {
  /** Builds what drawing the layer at a time needs, before anything waits for the picture. */
  warm(layer: Layer, t: number): void;
  /** GPU drawing is tried only while it is on. */
  useGL: boolean;
  pinSources: OrderedList<PinSource>;
  glAvailable(): boolean;
  supported(layer: Layer): boolean;
  /** The layer's record, created when absent. */
  ensure(layer: Layer): PuppetData;
  findPin(layer: Layer, id: string): PuppetPin | null;
  /** Takes pins away with all that drives them, inside an edit of the caller. */
  removePins(layer: Layer, gone: readonly PuppetPin[]): void;
  hitPin(layer: Layer, event: ToolEvent): PuppetPin | null;
  hasJoint(data: PuppetData): boolean;
  hardZone(data: PuppetData): number;
  pinNow(layer: Layer, pin: PuppetPin, t: number): Pair;
  /**
   * The mesh with where its vertices are now, two numbers each; only valid until the next call. Null without pins, no
   * mesh while all pins rest. Without a picture the mesh covers the whole layer.
   */
  computeDeform(
    layer: Layer,
    t: number,
    picture: CanvasImageSource | null,
    size: LayerSize,
  ): { mesh: null } | { mesh: PuppetMesh; out: Float32Array } | null;
  /** From a point of the bent layer to the one at rest; null where nothing is bent. */
  toRest(layer: Layer, t: number, lx: number, ly: number): Point | null;
  /** Moves points at rest, x and y in turn, to where they are now; false where nothing is bent. */
  fromRest(layer: Layer, t: number, points: Float64Array): boolean;
  /** The point at rest that is carried to this one now. */
  restFor(layer: Layer, t: number, qx: number, qy: number): Pair;
  /** Moves a pin behind a joint together with the joint; false where that does not apply. */
  pinIK(layer: Layer, pin: PuppetPin, target: Pair, t: number): boolean;
  skin(mesh: Points, pins: Pins, np: number, softness: number, out: Output): Output;
  skinHard(mesh: Points, pins: Pins, np: number, zone: number, out: Output): Output;
  /** The mesh is built anew when it is next needed. */
  dropMesh(layer: Layer): void;
  /** Keys every pin of the selected layers at the playhead; answers how many. */
  keyAll(): number;
}

declare module "../../core/app" {
  interface Namespaces {
    Puppet?: PuppetApi;
  }
}

/** Bending layers by pins. */
export const Puppet = { useGL: true, pinSources } as unknown as PuppetApi;
App.Puppet = Puppet;
