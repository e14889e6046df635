import { App } from "../../core/app";
import type { Keyframe, Layer, PropValue } from "../../core/records";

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
  /** Behind a cut the motion goes on as a block of the clip there, which bears the same. */
  run?: string;
  /** No clip shows the motion now: the next that does so gets it. */
  waits?: boolean;
}

declare module "../../core/records" {
  interface Keyframe {
    /** The motion block that the keyframe belongs to, and its distance from the value at rest. */
    mb?: string;
    md?: PropValue;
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
