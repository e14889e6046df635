import { App } from "../../core/app";
import type { Keyframe, Layer, PropValue } from "../../core/records";

/**
 * Keyframes that a motion, such as walking, has set on one property of one layer. They are grouped so that the user
 * can make the movement larger or smaller.
 */
export interface StrengthTrack {
  /** `c`, `l`, `p`: id of the composition, id of the layer and name of the property to which the keyframes belong. */
  c?: string;
  l?: string;
  p?: string;
  /** Value of the property before the motion begins. */
  b?: PropValue;
  /** Times of the first and last of these keyframes, in seconds. */
  t0?: number;
  t1?: number;
  /** Present size of the movement, as a factor. 1 is the original size. */
  k?: number;
  /** Id of the motion. */
  blk?: string;
  /** True if the motion holds an arm up. A factor above 1 then doesn't lift the arm any higher. */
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
  /**
   * True if no clip shows the animated character, for example because the clip was deleted. The next clip that shows
   * the character gets the motion.
   */
  waits?: boolean;
}

declare module "../../core/records" {
  interface Keyframe {
    /** Id of the motion that has set the keyframe, such as walking. */
    mb?: string;
    /** Part of the keyframe's value that the motion has added, for a strength of 100 %. */
    md?: PropValue;
  }

  interface Layer {
    /**
     * Motions that move this layer or the character that it shows, such as walking. The timeline shows each as a bar.
     */
    mblk?: MotionBlock[];
    /** Strength of all these motions as a factor (`k`), and the keyframes that it makes larger or smaller (`tr`). */
    mstr?: { k?: number; tr?: StrengthTrack[] };
  }
}

export interface CaptureRequest<T> {
  /** Writes the keyframes of the motion. This makes an undo step of its own. */
  run(): T;
  owner: Layer | null | ((result: T) => Layer | null | undefined);
  /** Size of the movements in percent. 100 leaves the keyframes as `run` writes them. */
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
  /**
   * Returns the size of the movements on this layer, in percent of their original size. All its motions share this
   * value.
   */
  get(layer: Layer): number;
  /**
   * Makes all motions of the layer larger or smaller: 200 percent doubles every movement. Must be called within an
   * edit. Returns the number of changed keyframes.
   */
  set(owner: Layer, percent: number | string): number;
  /** Runs `run`, which writes the keyframes of a motion, and groups them as one bar on the timeline. */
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

/** A motion, such as walking, that the timeline shows as a bar in the row of a layer. */
export interface BlockRowItem extends BlockRef {
  /** Start and end of the bar, in seconds of the open composition. */
  t0: number;
  t1: number;
  /** Difference between the start of the bar and the time of the motion's first keyframe, in seconds. */
  off: number;
  /** Index of the lane within the row. Motions that overlap in time need several lanes. */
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
