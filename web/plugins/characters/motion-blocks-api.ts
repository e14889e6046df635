import { App } from "../../core/app";
import type { Keyframe, Layer, PropValue } from "../../core/records";

/**
 * The keyframes that a motion has set on one property. They are grouped so that their strength can be changed
 * together. The keyframes may lie on other layers than the motion's owner.
 */
export interface StrengthTrack {
  /** `c`, `l`, `p`: id of the composition, id of the layer and name of the property to which the keyframes belong. */
  c?: string;
  l?: string;
  p?: string;
  /** Value of the property at rest. */
  b?: PropValue;
  t0?: number;
  t1?: number;
  /**
   * Present strength of the keyframes: a factor for the difference between their values and the value at rest. 1 is
   * full strength.
   */
  k?: number;
  blk?: string;
  /** True for a raised arm. A strength above 100 % doesn't lift the arm any higher. */
  held?: boolean;
}

export interface MotionBlock {
  id: string;
  name?: string;
  t0?: number;
  /** Duration of the motion in seconds at speed 1. */
  d1?: number;
  /** Speed (`s`) and strength (`k`) of the motion as factors. 1 leaves the motion unchanged. */
  s?: number;
  k?: number;
  /** True if the timeline shows the motion's keyframes, not only the motion's bar. */
  open?: boolean;
  /**
   * Set if the motion's clip was cut and the motion continues in another clip. The motion blocks of both clips share
   * this id.
   */
  run?: string;
  /** True while no clip shows the motion. The next clip that shows the character takes the motion over. */
  waits?: boolean;
}

declare module "../../core/records" {
  interface Keyframe {
    /**
     * `mb`: id of the motion block to which the keyframe belongs. `md`: difference between the keyframe's value and
     * the value at rest, at full strength of the motion.
     */
    mb?: string;
    md?: PropValue;
  }

  interface Layer {
    /**
     * `mblk`: the motions that the layer owns. `mstr`: the common strength of these motions (`k`), and the keyframes
     * that the strength changes (`tr`).
     */
    mblk?: MotionBlock[];
    mstr?: { k?: number; tr?: StrengthTrack[] };
  }
}

export interface CaptureRequest<T> {
  /** Writes the keyframes of the motion. This makes an undo step of its own. */
  run(): T;
  owner: Layer | null | ((result: T) => Layer | null | undefined);
  /** Strength in percent. */
  amp?: number | string | null;
  name?: string;
}

/** Changes the strength of motions: how far they move layers away from the pose at rest. The timing never changes. */
export interface MotionStrengthApi {
  /** Keyframes that the running call of `capture` has collected; null if no call is running. */
  _col: Keyframe[] | null;
  /** Registers a keyframe of a motion. Code that writes motions must call this for every keyframe. */
  collect(layer: unknown, prop: string, key: Keyframe, held?: boolean): void;
  has(layer: Layer): boolean;
  /** Returns the common strength of all motions of the layer, in percent. */
  get(layer: Layer): number;
  /** Changes the strength within the caller's edit. Returns the number of changed keyframes. */
  set(owner: Layer, percent: number | string): number;
  /** Runs `run` and groups the keyframes that it writes into a motion block, in the same undo step. */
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
  /** Ids of the layers that have keyframes of the motion block. */
  lids: Set<string>;
}

/**
 * A motion block as shown in a row of the timeline. `t0` and `t1` are its start and end in the time of the row's
 * composition. `off` is the difference between this time and that of the keyframes, and `tier` is the block's lane.
 */
export interface BlockRowItem extends BlockRef {
  t0: number;
  t1: number;
  off: number;
  tier: number;
}

/**
 * Manages the motion blocks of the open project. A motion block is a group of keyframes that belong to one motion and
 * appear as one bar on the timeline. Methods that change data must be called within an edit.
 */
export interface MotionBlocksApi {
  all(): BlockRef[];
  find(id: string | null | undefined): BlockRef | null;
  keysOf(id: string): { l: Layer; p: string; k: Keyframe }[];
  index(): Record<string, BlockSpan>;
  /** Returns the ids of the motion blocks whose keyframes the timeline hides. */
  closed(): Record<string, 1>;
  forRow(layer: Layer, index?: Record<string, BlockSpan>): BlockRowItem[];
  selected(): (BlockRef & { lid: string | null }) | null;
  select(id: string | null, lid?: string | null): void;
  clear(): boolean;
  /**
   * Moves the motion block in time. Returns the seconds by which it moved, which may be less than `dt` because no
   * keyframe can lie before 0.
   */
  shift(id: string, dt: number): number | undefined;
  setSpeed(id: string, speed: number | string): void;
  setAmp(id: string, percent: number | string): void;
  setOpen(id: string, open: boolean): void;
  remove(id: string): number;
  /** Moves all motions of one layer to another layer that stands for the same character. */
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
