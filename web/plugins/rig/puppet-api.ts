import { App } from "../../core/app";
import type { ToolEvent } from "../../core/defs";
import type { Pair, Point } from "../../core/geometry";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Layer, LayerSize } from "../../core/records";

/** A pin that deforms a layer's picture. Coordinates are pixels of the picture, measured from its centre. */
export interface PuppetPin {
  id: string;
  /** Number of the pin as shown to the user. It is also the pin's position in a chain of joints. */
  n: number;
  /** Position of the pin in the undeformed picture. */
  rest: Pair;
  /** Position of the pin if it has no keyframes. This is the static value of the property `pin:<id>`. */
  pos: Pair;
  /** Set if the user has marked the pin as a joint of the drawn figure, such as an elbow or a knee. */
  joint?: true;
}

/** The pins of a layer, and the settings for deforming its picture. A mesh of triangles bends the picture. */
export interface PuppetData {
  pins: PuppetPin[];
  /** Number of mesh cells along the longer side of the picture. */
  density: number;
  /** Width of the margin that the mesh has around the visible part of the picture, in mesh cells. */
  expand: number;
  stiffness: number;
  showMesh: boolean;
  /** Number that the next new pin gets. */
  nextN: number;
  /** How softly the picture bends at joints, from 0 to 1. */
  jointSoft?: number;
  /**
   * Whether moving a pin also bends the joint next to the pin, like an elbow. If the field is missing, this is
   * switched on.
   */
  ik?: boolean;
  /** Whether the picture bends only close to the joints, like a jointed doll. */
  hardJoint?: boolean;
  /**
   * If `hardJoint` is set, the picture only bends in an area around each joint. This is the size of the area; 1 is
   * the length of the shorter of the two bones that meet at the joint.
   */
  hardZone?: number;
  /**
   * Size and position of the original picture within the bitmap. Only set if painting has enlarged the bitmap after
   * the user had set pins.
   */
  frame?: LayerSize;
}

/** A feature that can move the pins of a deformed picture, such as the bones of a skeleton. */
export interface PinSource extends Ordered {
  /**
   * Returns the position to which a bone or another feature has moved the pin, in coordinates of the picture. Returns
   * null or undefined if the pin isn't moved in this way. `value` returns the position from the pin's keyframes.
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

/** Original positions of the `n` points that are going to be deformed. `rx` and `ry` contain their coordinates. */
export interface Points {
  n: number;
  rx: ArrayLike<number>;
  ry: ArrayLike<number>;
}

/**
 * Positions of the pins, with four numbers per pin: x and y of the original position, then x and y of the present
 * one.
 */
export type Pins = Float64Array;

/** Receives the deformed points, with two numbers per point: x and y. */
export type Output = Float32Array | Float64Array;

/** A mesh of triangles that covers the visible part of a picture. Moving the vertices deforms the picture. */
export interface PuppetMesh {
  /** Size in pixels of the picture for which the mesh was built. */
  w: number;
  h: number;
  /** Side length in pixels of the square cells into which the picture is divided. */
  cell: number;
  /** Number of vertices. */
  n: number;
  /** `rx`, `ry`: original position of each vertex in pixels, measured from the picture's centre. */
  rx: Float32Array;
  ry: Float32Array;
  /** `u`, `v`: original position of each vertex in pixels, measured from the picture's top left corner. */
  u: Float32Array;
  v: Float32Array;
  /** Vertex indexes of the triangles, three per triangle. */
  idx: Uint32Array;
}

/** Deforms the pictures of layers with pins that the user moves. */
export interface PuppetApi {
  /**
   * Prepares the data for drawing the layer at the time `t`. Calling this early avoids a delay in the first frame.
   */
  warm(layer: Layer, t: number): void;
  /** Whether pictures may be deformed on the graphics card. */
  useGL: boolean;
  pinSources: OrderedList<PinSource>;
  glAvailable(): boolean;
  supported(layer: Layer): boolean;
  /** Returns the layer's pins and the settings for deforming its picture. Creates this data if the layer has none. */
  ensure(layer: Layer): PuppetData;
  findPin(layer: Layer, id: string): PuppetPin | null;
  /** Removes pins with their keyframes, expressions and links. Call this function inside `App.edit`. */
  removePins(layer: Layer, gone: readonly PuppetPin[]): void;
  hitPin(layer: Layer, event: ToolEvent): PuppetPin | null;
  /** Whether any pin is a joint, such as an elbow. */
  hasJoint(data: PuppetData): boolean;
  /** Returns the size of the area around each joint in which the picture bends if `hardJoint` is set. */
  hardZone(data: PuppetData): number;
  /** Returns the position to which keyframes, bones and other features have moved the pin. */
  pinNow(layer: Layer, pin: PuppetPin, t: number): Pair;
  /**
   * Returns the mesh of the deformed picture, with the present positions of its vertices (x and y) in `out`. The
   * result is valid until the next call.
   *
   * Returns null if the layer has no pins. `mesh` is null if no pin has moved. Without a picture, the mesh covers the
   * whole layer.
   */
  computeDeform(
    layer: Layer,
    t: number,
    picture: CanvasImageSource | null,
    size: LayerSize,
  ): { mesh: null } | { mesh: PuppetMesh; out: Float32Array } | null;
  /** Whether the layer's pins have moved, so that its picture is deformed. */
  isDeformed(layer: Layer, t: number): boolean;
  /** Converts a point of the deformed layer into the original picture. Returns null if the layer isn't deformed. */
  toRest(layer: Layer, t: number, lx: number, ly: number): Point | null;
  /**
   * Converts points of the original picture to their positions in the deformed layer. `points` contains alternating x
   * and y values, which are overwritten. Returns false if the layer isn't deformed.
   */
  fromRest(layer: Layer, t: number, points: Float64Array): boolean;
  /** Returns the original position of a point that the deformation has moved to (qx, qy). */
  restFor(layer: Layer, t: number, qx: number, qy: number): Pair;
  /**
   * Moves a pin to `target`, as if it were a hand at the end of an arm: the joint between this pin and the others
   * bends. Returns false if there is no such joint.
   */
  pinIK(layer: Layer, pin: PuppetPin, target: Pair, t: number): boolean;
  /**
   * Bends a picture softly at its joints. Writes the new positions of the mesh's vertices to `out`. `softness` is a
   * number from 0 to 1.
   */
  skin(mesh: Points, pins: Pins, pinCount: number, softness: number, out: Output): Output;
  /**
   * Bends a picture only close to its joints, and writes the new positions of the mesh's vertices to `out`. `zone` is
   * the width of the bent part, as a fraction of the length of the shorter bone at the joint.
   */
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

/** Deforms the pictures of layers with pins that the user moves. */
export const Puppet = { useGL: true, pinSources } as unknown as PuppetApi;
App.Puppet = Puppet;
