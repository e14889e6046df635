import { App } from "../../core/app";
import type { Box } from "../../core/box";
import type { Pair } from "../../core/geometry";
import type { Keyframe, Layer, PropValue } from "../../core/records";

/** The 18 standard parts of a character. L and R are its own left and right. */
export type PartName =
  | "hong"
  | "than"
  | "dau"
  | "toc_sau"
  | "toc_truoc"
  | "mat"
  | `${"tay_tren" | "tay_duoi" | "ban_tay" | "dui" | "ong_chan" | "ban_chan"}_${"L" | "R"}`;

/** How a character is built: like a grown-up, or with a large head. */
export type SkeletonKind = "real" | "chibi";

/** What makes a layer a part of a character. */
export interface RigData {
  part?: PartName;
  /** The hidden layer marks where this part turns. */
  guide?: PartName;
  /** The one part that carries all others; only it has the fields below. */
  root?: boolean;
  skeleton?: SkeletonKind;
  /** The character's layers by their part. */
  parts?: Partial<Record<PartName, string>>;
  /** The character's height in composition pixels, and how much of it the head takes. */
  height?: number;
  headRatio?: number;
  /** The root's scale at that height. */
  scale?: Pair;
  v?: number;
}

/** On a composition that was made for a character. */
export interface CompRig {
  skeleton: SkeletonKind;
  rootId: string | null;
}

/** A part of a character as motions see it: a layer, or a bone that stands in for one. */
export interface CharPart {
  id: string;
  start: number;
  dur: number;
  rotation: number;
  pos: PropValue;
  scale: PropValue;
  keys: Record<string, Keyframe[]>;
}

/** A character that motions can be written on. */
export interface CharHandle {
  compId: string;
  /** The layer that shows the character's composition. */
  cl: Layer | null;
  root: { id?: string; rig?: RigData };
  layers: Layer[];
  /** By the standard name of the part. */
  parts: Record<string, CharPart>;
  skeleton: SkeletonKind;
  /** The skeleton layer whose bones the parts are. */
  skel?: Layer;
}

/** The layers in which a character is looked for. */
export interface RigTarget {
  compId: string;
  cl: Layer | null;
  layers: Layer[];
  name: string;
}

/** Around a layer, with its size and centre. */
export interface PartBox extends Box {
  w: number;
  h: number;
  cx: number;
  cy: number;
}

export interface PlannedPart {
  layer: Layer;
  /** Where the part turns, in the composition and in the layer's own coordinates. */
  world: { x: number; y: number };
  anchor: [number, number];
  src: "guide" | "keep" | "guess";
  bbox: PartBox;
}

/** What rigging would do; nothing has been changed yet. */
export interface RigPlan {
  parts: Partial<Record<PartName, PlannedPart>>;
  guides: Partial<Record<PartName, Layer>>;
  /** Required parts that no layer is named after, and optional ones. */
  missing: PartName[];
  optionalMissing: PartName[];
  /** Layers whose part another one has taken already. */
  dup: Layer[];
  others: Layer[];
  /** Those of both that lie on a part, and go along with it. */
  worn: Map<Layer, PartName>;
  count: number;
  height: number;
  headRatio: number;
  suggest: SkeletonKind;
  root: PartName | null;
  usable: boolean;
}

export interface Rigged {
  ok: true;
  plan: RigPlan;
  root: Layer;
  skeleton: SkeletonKind;
  /** Layers that hang on nothing and stay behind when the character moves. */
  loose: Layer[];
}

export type RigReport = { ok: false; plan: RigPlan } | Rigged;

/** The character whose parts are taken: its layers as they were saved. */
export interface SwapSource {
  layers: readonly Pick<
    Layer,
    "id" | "parent" | "pos" | "anchor" | "scale" | "flipH" | "flipV" | "childShift" | "masks" | "rig"
  >[];
  root: { rig?: RigData };
  skeleton?: SkeletonKind;
  /** A medium of the project that shows the part. */
  image(part: PartName): { mediaId: string } | null;
}

export interface SwapResult {
  swapped: PartName[];
  skipped: PartName[];
}

export type Facing = "left" | "right";
export type ArmSide = "L" | "R";

/** Place within a cycle, from 0 to 1, and how far the value then is from the pose at rest. */
export type MotionKey = readonly [u: number, d: number];

/**
 * What one part does: its name or an alias, what moves, and the keys of a cycle, or the angle at which an arm is held.
 * Kinds: rotation, out (away from the body), fw (forward), outHold, posX, posY, scaleY. Tracks of files may hold anything.
 */
export type MotionTrack = readonly [part: string, kind: string, keys: readonly MotionKey[] | number];

export interface MotionDef {
  label: string;
  /** Seconds of a cycle. */
  period: number;
  /** Seconds to lift in and to lower out. */
  ramp?: number;
  tracks: readonly MotionTrack[];
  /** The tracks begin and end at rest by themselves. */
  closed?: boolean;
  /** One arm makes the gesture: the one nearer to the viewer, or the one asked for. */
  armAware?: boolean;
  armGesture?: boolean;
  /** The arm that the tracks were written for. */
  armSrc?: ArmSide;
  /** Where the figure looked when the motion was recorded. */
  facingSaved?: Facing;
}

export interface MotionOptions {
  /** One of `MOTIONS`, or a definition of its own. */
  motion?: string;
  def?: MotionDef;
  duration?: number | string | null;
  loops?: number | string | null;
  speed?: number;
  /** Strength in percent. */
  amp?: number | string | null;
  facing?: Facing | string;
  /** Where the motion begins in the character's composition; absent: at the playhead. */
  t0?: number;
  savedFacing?: Facing;
  arm?: ArmSide | string;
  armAware?: boolean;
  nearArm?: boolean;
  armSrc?: ArmSide;
  closed?: boolean;
  name?: string;
  label?: string;
}

export interface MotionResult {
  /** How many properties of parts the motion has written. */
  layers: number;
  keys: number;
}

/** Characters of standard parts. */
export interface CharRigApi {
  /** Whether the layer stands for a character among its parts. */
  isFigure(layer: Pick<Layer, "type" | "rig">): boolean;
  /** A parent comes before its children. */
  readonly PARTS: readonly PartName[];
  readonly PARENT: Readonly<Record<PartName, PartName | null>>;
  readonly LABEL: Readonly<Record<PartName, string>>;
  readonly OPTIONAL: readonly PartName[];
  readonly SKELETONS: Readonly<Record<SkeletonKind, string>>;
  /** Parts that are exchanged together: id, label and parts. */
  readonly SWAP_GROUPS: readonly (readonly [id: string, label: string, parts: readonly PartName[]])[];

  /** What a layer's name says: a part, or (as a guide) where that part turns. */
  parseName(name: string): { part: PartName | null; guide: boolean };
  /** The standard name of the part that a layer's name stands for. */
  partKey(name: string): PartName | null;
  /**
   * Looks at the pictures of parts beside the page, before they are planned: to decode all sheets of a figure within an
   * edit would hold up the page for seconds. Never fails. `painted`: where in its picture something is painted, where
   * that is known; of what is no part nothing else counts.
   */
  study(layers: readonly (Pick<Layer, "name" | "data"> & { painted?: Box | null })[]): Promise<void>;
  plan(layers: readonly Layer[], time: number, options?: { keepAnchors?: boolean }): RigPlan;
  /** As one undo step. */
  rig(options?: { target?: RigTarget; skeleton?: SkeletonKind; keepAnchors?: boolean }): RigReport;
  /** For a composition that was just filled; runs inside the caller's edit. Null when it holds no character. */
  autoRigComp(compId: string): RigReport | null;
  /** Where the selection asks for a character to be made. */
  rigTarget(): RigTarget;
  /** The character that the selection means. */
  findChar(): CharHandle | null;
  /** What motions are written on: the character's parts, or the bones that they hang on. */
  moverOf(character: CharHandle): CharHandle;
  reportText(report: Rigged): string;
  rigDialog(): Promise<void>;

  /** Runs synchronous work with the composition open, as `Project.withComp`. */
  withComp<T>(compId: string | null | undefined, work: () => T): T;
  /** The playhead in the composition that the layer shows; without a layer, the playhead itself. */
  localTime(cl: Layer | null | undefined): number;
  /** The character's root that the layer hangs on. */
  rootOfLayer(layer: Layer, layers: readonly Layer[]): Layer | null;
  rootsIn(layers: readonly Layer[]): Layer[];
  /** Parts with other pictures, as one undo step; null when the characters are of different kinds. */
  swapParts(character: CharHandle, source: SwapSource, groups: readonly string[]): SwapResult | null;

  MOTIONS?: Readonly<Record<string, MotionDef>>;
  MOTION_GROUPS?: readonly { id: string; label: string; keys: readonly string[] }[];
  PART_ALIAS?: Readonly<Record<string, PartName>>;
  /** Parts that point up from waist and neck; all others hang down. */
  UP_PARTS?: readonly string[];
  /** Motions of one arm. */
  ARM_GESTURE?: readonly string[];
  /** Writes the motion as keyframes and gathers them into a block, as one undo step. */
  applyMotion?(character: CharHandle, options: MotionOptions): MotionResult | null;
  motionDialog?(): void;
  resolveFacing?(character: CharHandle, options?: MotionOptions): Facing;
  guessFacing?(character: CharHandle): Facing;
  isCharFlipped?(character: CharHandle, t?: number): boolean;
  /** −1 for a part that turns the other way round than it is seen, since what carries it is mirrored. */
  turnOf?(character: CharHandle, part: CharPart, t: number): number;
  faceSign?(part: string, facing: Facing): number;
  outSign?(part: string, facing: Facing): number;
  nearArm?(character: CharHandle, facing: Facing): ArmSide;
  swapArmSide?(part: string): string;
  mapArmPart?(part: string, arm?: string, authored?: string): string;
  aliasPart?(name: string): string;
}

declare module "../../core/records" {
  interface Layer {
    rig?: RigData;
  }

  interface Composition {
    /** The character that the composition holds. */
    rig?: CompRig;
  }
}

declare module "../../core/app" {
  interface Namespaces {
    CharRig?: CharRigApi;
  }
}

/** Characters that rig themselves from the names of their layers. */
export const CharRig = {} as CharRigApi;
App.CharRig = CharRig;
