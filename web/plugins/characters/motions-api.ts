import { App } from "../../core/app";
import type { Keyframe, Layer, PropValue } from "../../core/records";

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

declare module "./rig-api" {
  interface CharRigApi {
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
    faceSign?(part: string, facing: Facing): number;
    outSign?(part: string, facing: Facing): number;
    nearArm?(character: CharHandle, facing: Facing): ArmSide;
    swapArmSide?(part: string): string;
    mapArmPart?(part: string, arm?: string, authored?: string): string;
    aliasPart?(name: string): string;
  }
}

/** The keyframes of one property that a motion has set. They may stand on other layers than the motion's owner. */
export interface StrengthTrack {
  /** Composition, layer and property that hold them. */
  c?: string;
  l?: string;
  p?: string;
  /** The value at rest. */
  b?: PropValue;
  t0?: number;
  t1?: number;
  /** The factor that their values have now. */
  k?: number;
  blk?: string;
  /** A raised arm, which no strength lifts any higher. */
  held?: boolean;
}

export interface MotionBlock {
  id: string;
  name?: string;
  t0?: number;
  /** Seconds at speed 1. */
  d1?: number;
  /** Speed, and strength as a factor. */
  s?: number;
  k?: number;
  /** Its keyframes stand in the lanes of their properties. */
  open?: boolean;
}

declare module "../../core/records" {
  interface Keyframe {
    /** The motion block that the keyframe belongs to, its distance from the value at rest, and its time in the block. */
    mb?: string;
    md?: PropValue;
    mo?: number;
  }

  interface Layer {
    /** The motions that the layer owns, and how strong all of them are. */
    mblk?: MotionBlock[];
    mstr?: { k?: number; tr?: StrengthTrack[] };
  }
}

export interface CaptureRequest<T> {
  /** Applies the motion as an undo step of its own. */
  run(): T;
  owner: Layer | null | ((result: T) => Layer | null | undefined);
  /** Strength in percent. */
  amp?: number | string | null;
  name?: string;
}

/** How strong the motions of a layer are: a factor on their distance from the pose at rest, never on their time. */
export interface MotionStrengthApi {
  /** The keyframes of the capture under way. */
  _col: Keyframe[] | null;
  /** Whoever writes keyframes of a motion hands each of them over. */
  collect(layer: unknown, prop: string, key: Keyframe, held?: boolean): void;
  has(layer: Layer): boolean;
  /** In percent. */
  get(layer: Layer): number;
  /** Within an edit of the caller; answers how many keyframes have changed. */
  set(owner: Layer, percent: number | string): number;
  /** Makes a block of what `run` writes, in the same undo step. */
  capture<T>(request: CaptureRequest<T>): T;
}

export interface BlockRef {
  owner: Layer;
  blk: MotionBlock;
}

export interface BlockSpan {
  min: number;
  max: number;
  n: number;
  /** The layers that carry its keyframes. */
  lids: Set<string>;
}

/** A block as a row of the timeline shows it, at the row's times. */
export interface BlockRowItem extends BlockRef {
  t0: number;
  t1: number;
  off: number;
  tier: number;
}

/** Changes of data run inside an edit of the caller. */
export interface MotionBlocksApi {
  all(): BlockRef[];
  find(id: string | null | undefined): BlockRef | null;
  keysOf(id: string): { l: Layer; p: string; k: Keyframe }[];
  index(): Record<string, BlockSpan>;
  /** The blocks whose keyframes are hidden. */
  closed(): Record<string, 1>;
  forRow(layer: Layer, index?: Record<string, BlockSpan>): BlockRowItem[];
  selected(): (BlockRef & { lid: string | null }) | null;
  select(id: string | null, lid?: string | null): void;
  clear(): boolean;
  /** Answers how far it has moved: no keyframe goes before 0. */
  shift(id: string, dt: number): number | undefined;
  setSpeed(id: string, speed: number | string): void;
  setAmp(id: string, percent: number | string): void;
  setOpen(id: string, open: boolean): void;
  remove(id: string): number;
  /** Makes the motions of one layer those of another, which then stands for the same character. */
  handOver(from: Layer, to: Layer): void;
  deleteSelected(): boolean;
  pct(block: MotionBlock): number;
}

declare module "../../core/app" {
  interface Namespaces {
    MotionStrength?: MotionStrengthApi;
    MotionBlocks?: MotionBlocksApi;
  }
}

export const MotionStrength = {} as MotionStrengthApi;
export const MotionBlocks = {} as MotionBlocksApi;
App.MotionStrength = MotionStrength;
App.MotionBlocks = MotionBlocks;
