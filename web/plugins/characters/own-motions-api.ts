import type { Interpolation } from "../../model/layer";
import type { PackChoice, PackHead } from "../../shell/packs";
import type { ArmSide, CharHandle, Facing, MotionResult, MotionTrack } from "./auto-rig-api";

/**
 * A keyframe of a saved motion. Positions and rotations are differences from the first keyframe, scales are ratios to
 * the first keyframe, bone rotations are absolute.
 */
export interface CharMotionKey {
  t: number;
  v: number | number[];
  interp?: Interpolation;
  smooth?: boolean;
}

/** A motion that is saved with one character of the library. */
export interface CharMotion {
  id: string;
  name: string;
  dur: number;
  tracks: Record<string, CharMotionKey[]>;
  keys: number;
  created: number;
  /** Thumbnail with stick figures as a data URL; empty if there is none. */
  thumb: string;
}

export type MotionSelection = Pick<CharMotion, "dur" | "tracks"> & { n: number };

/**
 * Where a saved motion is going to be applied: a character in the project that was inserted from the library. `s` is
 * the character's skeleton layer.
 */
export interface MotionInstance {
  s: Layer;
  /** Id of the composition that contains the skeleton; null if this composition is open in the editor. */
  compId: string | null;
  /** Time at which a motion will begin, in seconds of the skeleton's composition. */
  t0: number;
  /** The layer that shows the skeleton's composition. */
  cl?: Layer;
}

export interface MotionApplyResult {
  keys: number;
  /** Names of the bones that the skeleton doesn't have. Their movements were left out. */
  skipped: string[];
  inserted?: Layer;
}

export interface UseOptions {
  loops?: number;
  speed?: number;
  amp?: number;
  /** If true, the character is inserted again, even if the project already contains it. */
  insert?: boolean;
}

/** A motion template that can be applied to every character. */
export interface CustomMotion {
  id: string;
  name: string;
  /** Length of one repetition of the movement, in seconds. */
  dur: number;
  tracks: MotionTrack[];
  /** Number of keyframes in all tracks. */
  n: number;
  /** Direction in which the character looked when the motion was recorded. */
  facing: Facing;
  created: number;
  /**
   * How the motion was made: "custom" was recorded from a character. "parametric" was written so that it fits any arm
   * and any direction.
   */
  style?: "custom" | "parametric";
  /** True if one arm makes the gesture, and the user can choose the arm. */
  armAware?: boolean;
  /** True if the motion itself begins and ends in the rest pose, so that it needs no transition. */
  closed?: boolean;
  packId?: string;
  packName?: string;
  packAuthor?: string;
  packDescription?: string;
}

export type MotionTarget =
  { kind: "char"; ch: CharHandle } | { kind: "skel"; s: Layer; compId?: string; cl?: Layer };

export interface MotionCapture {
  t0: number;
  t1: number;
  dur: number;
  tracks: MotionTrack[];
  n: number;
  facing: Facing;
  kind: MotionTarget["kind"];
  /** True if only the selected keyframes were captured. */
  selected: boolean;
}

export interface TemplateOptions {
  loops?: number;
  speed?: number;
  facing?: Facing;
  arm?: ArmSide | "auto";
  amp?: number;
  t0?: number;
  duration?: number;
}

export interface MotionPack extends PackHead {
  motions: Partial<CustomMotion>[];
}

export type PackResult = { pack: PackHead; motions: CustomMotion[] };

/** Adds the user's own motions to the library. */
export interface OwnMotionsApi {
  selectedMotion(skeleton: Layer | null): MotionSelection | null;
  saveMotion(options?: {
    skel?: Layer;
    libId?: string;
    name?: string;
    link?: boolean;
  }): Promise<CharMotion | null>;
  saveMotionDialog(item: LibraryItem | string): void;
  /**
   * Writes the keyframes of the motion to the skeleton, beginning at the time `start`. Must be called within an edit.
   */
  applyMotionTo(skeleton: Layer, motion: CharMotion, start: number, options?: UseOptions): MotionApplyResult;
  /** Finds the selected character if it was inserted from this library item. Returns null if there is none. */
  instanceOf(item: LibraryItem): MotionInstance | null;
  /**
   * Applies a saved motion to the selected character, if this was inserted from the library item `itemId`. If no such
   * character is selected, inserts the library item first.
   */
  useMotion(itemId: string, motionId: string, options?: UseOptions): Promise<MotionApplyResult | null>;
  renameMotion(itemId: string, motionId: string, name: string): Promise<CharMotion | null>;
  /** Deletes the motion. Returns null if the library item doesn't exist. */
  removeMotion(itemId: string, motionId: string): Promise<void | null>;
  selectMotion(itemId: string, motionId: string | null): void;
  /**
   * Applies the motion that is selected in the library panel to the selected character. If this character doesn't
   * come from the same library item as the motion, inserts the item's character first. Returns null if no motion is
   * selected.
   */
  applySelectedMotion(options?: UseOptions): Promise<MotionApplyResult | null>;
  selMotion(): { item: LibraryItem; motion: CharMotion } | null;
  /** Returns the library item from which the skeleton was inserted; null if there is none. */
  libOfSkel(skeleton: Layer): LibraryItem | null;

  builtinTarget(): MotionTarget | null;
  applyBuiltinMotion(id: string, options?: TemplateOptions): MotionResult | null;
  readonly CUSTOM_STORE: string;
  loadCustomMotions(): CustomMotion[];
  captureCustomMotion(options?: { facing?: Facing }): MotionCapture | { error: string };
  saveCustomMotion(options?: { name?: string; facing?: Facing }): CustomMotion | MotionCapture | null;
  saveCustomMotionDialog(): void;
  applyCustomMotion(id: string, options?: TemplateOptions): MotionResult | null;
  removeCustomMotion(id: string): CustomMotion[];
  slugify(text: string): string;

  /** Checks and reads a motion pack. Throws an error that describes what is wrong. */
  parseMotionPack(document: unknown): PackResult;
  importMotionPack(source: File | string | object): Promise<PackResult | null>;
  buildMotionPack(options?: PackChoice): MotionPack;
  exportMotionPack(options?: PackChoice): Promise<MotionPack | null>;
  exportMotionPackDialog(): void;
  removeMotionPack(packId: string): Promise<void>;
  pickMotionPack(): Promise<PackResult | null>;
}

import type { Layer } from "../../core/records";
import type { LibraryItem } from "./library-api";

declare module "./library-api" {
  interface CharLibApi extends Partial<OwnMotionsApi> {}

  interface LibraryItem {
    motions?: CharMotion[];
  }
}
