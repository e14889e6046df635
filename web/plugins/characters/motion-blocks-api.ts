import { App } from "../../core/app";
import type { Keyframe, Layer, PropValue } from "../../core/records";

/**
 * Keyframes that a motion, such as walking, has set on one property of one layer. They are grouped so that the user
 * can make the movement larger or smaller.
 */
export interface StrengthTrack {
  /** The animated property: id of the composition (`c`), id of the layer (`l`) and name of the property (`p`). */
  c?: string;
  l?: string;
  p?: string;
  /** `b`: value that the property has without the motion. */
  b?: PropValue;
  /** Times of the first and the last keyframe that the motion has set on this property, in seconds. */
  t0?: number;
  t1?: number;
  /** `k`: present strength of the motion as a factor. With 2, the movement is twice as large as it was originally. */
  k?: number;
  /** `blk`: id of the motion, see `MotionBlock`. */
  blk?: string;
  /**
   * True if the motion raises an arm and holds it up, as in waving. If the user makes the motion stronger, the arm
   * must not rise any higher.
   */
  held?: boolean;
}

/** A motion, such as walking, whose keyframes the timeline shows as one bar. */
export interface MotionBlock {
  id: string;
  /** Id of the original motion, if this one is a copy. */
  origin?: string;
  name?: string;
  /** Time at which the motion begins, in seconds from the start of the composition that contains its keyframes. */
  t0?: number;
  /** Duration of the motion in seconds at speed 1. */
  d1?: number;
  /** Speed (`s`) and strength (`k`) of the motion as factors. 1 leaves the motion unchanged. */
  s?: number;
  k?: number;
  /** True if the timeline shows the motion's keyframes, not only the motion's bar. */
  open?: boolean;
  /**
   * An id that several records share. If a clip is cut during a motion, each part of the clip gets its own record of
   * the motion, and all these records have the same `run`.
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
    /** `mb`: id of the motion, such as walking, that has set this keyframe. */
    mb?: string;
    /**
     * `md`: how much a motion at normal strength (100%) changes the value of this keyframe. Only set for keyframes of a
     * motion, such as walking.
     */
    md?: PropValue;
  }

  interface Layer {
    /**
     * `mblk`: motions, such as walking, that move this layer or the character that it shows. The timeline shows each
     * motion as a bar.
     */
    mblk?: MotionBlock[];
    /**
     * `mstr`: how strongly motions, such as walking, move this layer. `k` is a factor for the size of all these
     * movements. `tr` lists the animated properties whose keyframes change with this strength.
     */
    mstr?: { k?: number; tr?: StrengthTrack[] };
  }
}

export interface CaptureRequest<T> {
  /** Writes the keyframes of the motion. This makes an undo step of its own. */
  run(): T;
  owner: Layer | null | ((result: T) => Layer | null | undefined);
  /** Strength of the new motion in percent. With 50, all its movements are half as large. */
  amp?: number | string | null;
  name?: string;
}

/** Changes the strength of motions: how far they move layers away from the pose at rest. The timing never changes. */
export interface MotionStrengthApi {
  /** While `capture` records a new motion, all keyframes of the motion are collected in this list. Otherwise null. */
  _col: Keyframe[] | null;
  /**
   * Adds a keyframe to the motion that is being recorded. Code that writes motions must call this for every keyframe.
   * `held`: whether the keyframe holds an arm up.
   */
  collect(layer: unknown, prop: string, key: Keyframe, held?: boolean): void;
  /** Whether the layer has motions whose strength can be changed. */
  has(layer: Layer): boolean;
  /**
   * Returns the strength of the layer's motions: the size of all their movements on this layer, in percent of the
   * original size.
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
  /** `lids`: ids of the layers on which the motion has keyframes. */
  lids: Set<string>;
}

/** A motion, such as walking, that the timeline shows as a bar in the row of a layer. */
export interface BlockRowItem extends BlockRef {
  /**
   * The timeline shows the motion as a bar. `t0` and `t1` are the bar's start and end, in seconds of the open
   * composition.
   */
  t0: number;
  t1: number;
  /**
   * Seconds by which the bar on the timeline begins later than the motion's first keyframe. Not 0 if the keyframes
   * lie in a nested composition, which has its own time.
   */
  off: number;
  /**
   * Index of the lane in which the bar lies. The layer's timeline row is divided into several lanes if bars overlap in
   * time.
   */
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
  /** Returns the ids of the motions that the timeline shows only as a bar, without their single keyframes. */
  closed(): Record<string, 1>;
  forRow(layer: Layer, index?: Record<string, BlockSpan>): BlockRowItem[];
  selected(): (BlockRef & { lid: string | null }) | null;
  /** Selects a motion. `layerId` is the id of the layer in whose timeline row the user has clicked the motion's bar. */
  select(id: string | null, layerId?: string | null): void;
  clear(): boolean;
  /**
   * Moves a motion, such as walking, with all its keyframes by `dt` seconds. Returns the seconds by which it really
   * moved. They may be less than `dt`, because no keyframe can lie before 0.
   */
  shift(id: string, dt: number): number | undefined;
  setSpeed(id: string, speed: number | string): void;
  setAmp(id: string, percent: number | string): void;
  setOpen(id: string, open: boolean): void;
  remove(id: string): number;
  /** Moves all motions of one layer to another layer that shows the same character. */
  handOver(from: Layer, to: Layer): void;
  deleteSelected(): boolean;
  /** Returns the strength of the motion in percent. */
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
