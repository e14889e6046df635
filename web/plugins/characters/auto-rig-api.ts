import { App } from "../../core/app";
import type { Box } from "../../core/box";
import type { Pair } from "../../core/geometry";
import type { Keyframe, Layer, PropValue } from "../../core/records";

/**
 * The 18 standard body parts of a character, by their Vietnamese names. In this order: hip, torso, head, back hair,
 * front hair and face; upper arm, forearm, hand, thigh, shin and foot. L and R are the character's own left and
 * right.
 */
export type PartName =
  | "hong"
  | "than"
  | "dau"
  | "toc_sau"
  | "toc_truoc"
  | "mat"
  | `${"tay_tren" | "tay_duoi" | "ban_tay" | "dui" | "ong_chan" | "ban_chan"}_${"L" | "R"}`;

/** Body proportions of a character: "real" is an adult, "chibi" has a large head. */
export type SkeletonKind = "real" | "chibi";

/** Marks a layer as a body part of a character. */
export interface RigData {
  part?: PartName;
  /** Set on a hidden guide layer: the body part whose joint this layer marks. */
  guide?: PartName;
  /**
   * True for the body part to which all others are attached, such as the hip. The fields that follow are only stored in
   * this part.
   */
  root?: boolean;
  skeleton?: SkeletonKind;
  /** Ids of the character's layers, by body part. */
  parts?: Partial<Record<PartName, string>>;
  /** The character's height in composition pixels. `headRatio` is the height of the head divided by this height. */
  height?: number;
  headRatio?: number;
  /** Horizontal and vertical scale factor of the character's main layer when the character's height was measured. */
  scale?: Pair;
  /** Version of this data format, always 1. */
  v?: number;
}

/**
 * Marks a composition as made for one character. `rootId` is the id of the layer with the character's main body part,
 * such as the hip.
 */
export interface CompRig {
  skeleton: SkeletonKind;
  rootId: string | null;
}

/** Body part that a motion moves: a layer of the character, or a bone of its skeleton. */
export interface CharPart {
  id: string;
  start: number;
  dur: number;
  rotation: number;
  pos: PropValue;
  scale: PropValue;
  keys: Record<string, Keyframe[]>;
}

/** A rigged character with its layers and the body parts that motions can move. */
export interface CharHandle {
  compId: string;
  /** The layer that shows the character's composition; null if the body parts lie in the open composition. */
  cl: Layer | null;
  /** The layer with the main body part, such as the hip. Its field `rig` stores the ids of the other body parts. */
  root: { id?: string; rig?: RigData };
  layers: Layer[];
  /** The character's body parts by their standard names, see `PartName`. */
  parts: Record<string, CharPart>;
  skeleton: SkeletonKind;
  /** The skeleton layer. Set if `parts` contains the bones of a skeleton instead of layers. */
  skel?: Layer;
}

/**
 * Layers of one composition, among which a character's body parts are searched. `cl` is the layer that shows the
 * composition; null if the composition is open in the editor.
 */
export interface RigTarget {
  compId: string;
  cl: Layer | null;
  layers: Layer[];
  name: string;
}

/** Bounding box of a body part in the composition, with its size and centre. */
export interface PartBox extends Box {
  w: number;
  h: number;
  cx: number;
  cy: number;
}

export interface PlannedPart {
  layer: Layer;
  /**
   * Point about which the body part turns, in composition coordinates (`world`) and in layer coordinates (`anchor`).
   * `src` tells where the point comes from: a guide layer, the layer's present anchor or an estimate.
   */
  world: { x: number; y: number };
  anchor: [number, number];
  src: "guide" | "keep" | "guess";
  bbox: PartBox;
}

/**
 * Result of finding a character's body parts by the names of the layers. Describes what rigging would do, but changes
 * nothing.
 */
export interface RigPlan {
  parts: Partial<Record<PartName, PlannedPart>>;
  /** Layers that only mark where the joint of a body part is. */
  guides: Partial<Record<PartName, Layer>>;
  /** Body parts for which no layer was found: the required ones, and the optional ones. */
  missing: PartName[];
  optionalMissing: PartName[];
  /** Layers that are named like a body part but aren't used, because another layer was chosen for this part. */
  dup: Layer[];
  others: Layer[];
  /** Layers that aren't body parts but lie on one, such as a hat, each with the part to which rigging attaches it. */
  worn: Map<Layer, PartName>;
  /** Number of body parts for which a layer was found. */
  count: number;
  height: number;
  /** Height of the head as a fraction of the character's height. */
  headRatio: number;
  /** The kind of skeleton that fits the character's proportions. */
  suggest: SkeletonKind;
  root: PartName | null;
  /** Whether enough body parts were found for rigging. */
  usable: boolean;
}

export interface Rigged {
  ok: true;
  plan: RigPlan;
  root: Layer;
  skeleton: SkeletonKind;
  /** Layers that aren't attached to anything. They stay behind when the character moves. */
  loose: Layer[];
}

export type RigReport = { ok: false; plan: RigPlan } | Rigged;

/** The saved character whose body parts replace those of another character. */
export interface SwapSource {
  layers: readonly Pick<
    Layer,
    "id" | "parent" | "pos" | "anchor" | "scale" | "flipH" | "flipV" | "childShift" | "masks" | "rig"
  >[];
  root: { rig?: RigData };
  skeleton?: SkeletonKind;
  /** Returns the project's medium with the picture of a body part; null if the part has none. */
  image(part: PartName): { mediaId: string } | null;
}

export interface SwapResult {
  swapped: PartName[];
  skipped: PartName[];
}

export type Facing = "left" | "right";
export type ArmSide = "L" | "R";

/**
 * Keyframe of a repeated movement. `u`: position within the cycle, from 0 to 1. `d`: difference from the value at
 * rest.
 */
export type MotionKey = readonly [u: number, d: number];

/**
 * Movement of one body part: the part's name or alias, the kind of movement, and the keyframes of one cycle. For the
 * kind "outHold" a number replaces the keyframes: the angle at which the arm is held.
 *
 * Kinds: rotation, out (away from the body), fw (forward), outHold, posX, posY, scaleY. Tracks from files aren't
 * checked yet and may hold anything.
 */
export type MotionTrack = readonly [part: string, kind: string, keys: readonly MotionKey[] | number];

export interface MotionDef {
  label: string;
  /** Seconds that one cycle of the repeated movement takes. */
  period: number;
  /** Seconds from rest to the first cycle, and from the last cycle back to rest. */
  ramp?: number;
  tracks: readonly MotionTrack[];
  /**
   * True if the motion's own keyframes begin and end with the pose at rest. Otherwise, the character first moves from
   * rest to the first keyframe, and back to rest at the end.
   */
  closed?: boolean;
  /**
   * True if only one arm makes the motion, as in waving. The user can then choose the left or right arm. `armGesture`
   * has the same effect; definitions may use either name.
   */
  armAware?: boolean;
  armGesture?: boolean;
  /** The arm for which the motion was written. If the user chooses the other arm, left and right are exchanged. */
  armSrc?: ArmSide;
  /** Direction in which the character looked when the motion was recorded. */
  facingSaved?: Facing;
}

export interface MotionOptions {
  /** Key of a motion in `MOTIONS`. `def` replaces it with a definition that isn't in `MOTIONS`. */
  motion?: string;
  def?: MotionDef;
  duration?: number | string | null;
  loops?: number | string | null;
  speed?: number;
  /** Size of the movements in percent. 100 moves the character as far as the motion's definition says. */
  amp?: number | string | null;
  facing?: Facing | string;
  /** Time in the character's composition at which the motion begins, in seconds. Default: the playhead. */
  t0?: number;
  /** Direction in which the character looked when the motion was recorded. */
  savedFacing?: Facing;
  /**
   * The arm that makes the motion, "L" or "R", if only one arm makes it, as in waving. Any other value means the arm
   * nearer to the viewer.
   */
  arm?: ArmSide | string;
  /** True if the motion is made with the arm `arm`. Needed for motions that only one arm makes, such as waving. */
  armAware?: boolean;
  /**
   * Ready-made motions of one arm, such as waving, are made with the arm `arm` even without `armAware`. False prevents
   * this.
   */
  nearArm?: boolean;
  /**
   * The arm for which the motion's keyframes were written. If the user chooses the other arm, the keyframes of the
   * left and right arm are exchanged.
   */
  armSrc?: ArmSide;
  /**
   * True if the motion's own keyframes begin and end with the pose at rest. Otherwise, movements from and to this
   * pose are added.
   */
  closed?: boolean;
  name?: string;
  label?: string;
}

export interface MotionResult {
  /**
   * Number of animated properties, not of layers: a layer counts twice if both its position and its rotation are
   * animated.
   */
  layers: number;
  keys: number;
}

/** Rigging and animation of characters that are built of standard body parts. */
export interface CharRigApi {
  /** Whether the layer is the main layer of a character: its root body part or its skeleton. */
  isFigure(layer: Pick<Layer, "type" | "rig">): boolean;
  /** All standard body parts. Parents stand before their children. */
  readonly PARTS: readonly PartName[];
  readonly PARENT: Readonly<Record<PartName, PartName | null>>;
  readonly LABEL: Readonly<Record<PartName, string>>;
  readonly OPTIONAL: readonly PartName[];
  readonly SKELETONS: Readonly<Record<SkeletonKind, string>>;
  /** Groups of body parts that the user exchanges together. */
  readonly SWAP_GROUPS: readonly (readonly [id: string, label: string, parts: readonly PartName[]])[];

  /**
   * Reads a layer's name: the body part that it names, and whether the layer is a guide that only marks the part's
   * joint.
   */
  parseName(name: string): { part: PartName | null; guide: boolean };
  /** Returns the standard body part that a layer's name stands for. */
  partKey(name: string): PartName | null;
  /**
   * Prepares the rigging of a character: decodes the pictures of its layers, so that `plan` can analyse them without
   * delay. Never fails.
   *
   * `painted` is the bounding box of a picture's painted pixels, if the caller knows it. Pictures with a known box
   * aren't decoded, except those of body parts, whose exact outline is needed.
   */
  study(layers: readonly (Pick<Layer, "name" | "data"> & { painted?: Box | null })[]): Promise<void>;
  plan(layers: readonly Layer[], time: number, options?: { keepAnchors?: boolean }): RigPlan;
  /** Rigs the character as one undo step. */
  rig(options?: { target?: RigTarget; skeleton?: SkeletonKind; keepAnchors?: boolean }): RigReport;
  /**
   * Rigs a composition that was just filled with layers. Runs inside the caller's edit. Returns null if the
   * composition holds no character.
   */
  autoRigComp(compId: string): RigReport | null;
  /** Returns the layers that the rig command works on, according to the selection. */
  rigTarget(): RigTarget;
  /** Returns the selected character, or the only character of the open composition. */
  findChar(): CharHandle | null;
  /**
   * Returns the character in the form in which motions, such as walking, animate it. If a skeleton moves the
   * character's pictures, the `parts` of the result are the skeleton's bones. Otherwise, `character` is returned
   * unchanged.
   */
  moverOf(character: CharHandle): CharHandle;
  reportText(report: Rigged): string;
  rigDialog(): Promise<void>;

  /**
   * Makes the composition `compId` the open one while `work` runs, and returns the result of `work`. Without a valid
   * id, `work` runs in the open composition. `work` must be synchronous.
   */
  withComp<T>(compId: string | null | undefined, work: () => T): T;
  /**
   * Converts the playhead to the time inside the composition that the layer shows. Without a layer, returns the
   * playhead.
   */
  localTime(cl: Layer | null | undefined): number;
  /** Returns the root body part of the character to which the layer belongs. */
  rootOfLayer(layer: Layer, layers: readonly Layer[]): Layer | null;
  rootsIn(layers: readonly Layer[]): Layer[];
  /** Replaces the pictures of body parts as one undo step. Returns null if the characters are of different kinds. */
  swapParts(character: CharHandle, source: SwapSource, groups: readonly string[]): SwapResult | null;

  MOTIONS?: Readonly<Record<string, MotionDef>>;
  MOTION_GROUPS?: readonly { id: string; label: string; keys: readonly string[] }[];
  PART_ALIAS?: Readonly<Record<string, PartName>>;
  /** Body parts that point up from the waist or the neck. All other parts hang down. */
  UP_PARTS?: readonly string[];
  /** Names of the ready-made motions that only one arm makes, such as "wave". */
  ARM_GESTURE?: readonly string[];
  /** Writes the motion as keyframes and combines them into one bar on the timeline. Creates one undo step. */
  applyMotion?(character: CharHandle, options: MotionOptions): MotionResult | null;
  motionDialog?(): void;
  resolveFacing?(character: CharHandle, options?: MotionOptions): Facing;
  guessFacing?(character: CharHandle): Facing;
  isCharFlipped?(character: CharHandle, t?: number): boolean;
  /**
   * Returns −1 for a body part that appears to turn the opposite way because one of its parents is mirrored, else 1.
   */
  turnOf?(character: CharHandle, part: CharPart, t: number): number;
  /**
   * Returns the factor by which motions are larger on this character than on an adult. `kind` is the kind of movement, as
   * in `MotionTrack`.
   */
  sizeOf?(character: CharHandle, kind: string): number;
  /** Returns the sign of a rotation that moves the body part forward, 1 or −1. */
  faceSign?(part: string, facing: Facing): number;
  /** Returns the sign of a rotation that moves an arm or leg away from the body, 1 or −1. */
  outSign?(part: string, facing: Facing): number;
  /** Returns the arm that is nearer to the viewer. */
  nearArm?(character: CharHandle, facing: Facing): ArmSide;
  swapArmSide?(part: string): string;
  /**
   * Returns the body part that moves instead of `part` if the arm `wantedArm` makes a gesture that was written for
   * `writtenArm`. For example, the left hand moves instead of the right hand.
   */
  mapArmPart?(part: string, wantedArm?: string, writtenArm?: string): string;
  /** Motions may use other names for body parts, such as "head". Returns the standard name, such as "dau". */
  aliasPart?(name: string): string;
}

declare module "../../core/records" {
  interface Layer {
    rig?: RigData;
  }

  interface Composition {
    /** Set if the composition was made for one character. */
    rig?: CompRig;
  }
}

declare module "../../core/app" {
  interface Namespaces {
    CharRig?: CharRigApi;
  }
}

/** Rigs and animates characters. Body parts are recognised by the names of their layers. */
export const CharRig = {} as CharRigApi;
App.CharRig = CharRig;
