import { App } from "../../core/app";
import type { PopupMenuItem } from "../../core/defs";
import type { Pair } from "../../core/geometry";
import type { ViewerApi } from "../../core/ports";
import type { Layer, Matrix } from "../../core/records";
import type { CharHandle } from "../characters/auto-rig-api";

export type ViewId = "front" | "q34" | "side";
/** Side of the body: the character's own left or right; C is the middle. */
export type Side = "L" | "R" | "C";

/** A bone connects two joints. It turns about its root joint and ends at its tip joint. */
export interface BoneDef {
  id: string;
  label: string;
  parent: string | null;
  root: string;
  tip: string;
  side: Side;
}

export interface ViewDef {
  id: ViewId;
  label: string;
}

export type Joints = Record<string, Pair>;

/** Data of a skeleton layer. The positions of joints at rest are in the layer's coordinates. */
export interface SkeletonData {
  view: ViewId;
  /** The side of the body that is farther from the viewer. In the front view, neither side is farther. */
  far: "L" | "R";
  /** Size of the skeleton: 1 means that its joints are as far apart as in the preset. */
  k: number;
  /** Joint positions that the user has edited, by view. Each entry contains all joints. */
  jv: Partial<Record<ViewId, Joints>>;
  /** Rotations in degrees of the bones that have no keyframes, by bone id. */
  rot: Record<string, number>;
  /** Whether the bones on the far side of the body are hidden. */
  hideFar: boolean;
  /** Whether the bones on the far side of the body can't be selected. */
  lockFar: boolean;
  /** Ids of the bones that the user has drawn. Missing if the skeleton wasn't drawn bone by bone. */
  drawn?: Record<string, 1>;
  /**
   * Joint positions of a skeleton that the user has drawn bone by bone. The front, side and three-quarter views all
   * use them.
   */
  cj?: Joints;
}

export interface SkeletonPose {
  /** `SW`: world matrix of the skeleton layer. `J`: positions of the joints at rest. */
  SW: Matrix;
  J: Joints;
  /** Matrix of each bone from its pose at rest to its current pose, in the coordinates of the skeleton layer. */
  pose: Record<string, Matrix>;
  /** Matrix of each bone from the bone's coordinate system to the composition. */
  world: Record<string, Matrix>;
}

/** Connects a layer with the bone that moves it, or with a chain of bones that bends its picture. */
export interface BoneBinding {
  /** Id of the skeleton layer. */
  s: string;
  /** Id of the bone that moves the layer. Missing if several bones bend the layer's picture. */
  b?: string;
  /** Ids of the bones that bend the picture, from parent to child. */
  chain?: string[];
  /** "puppet" if several bones bend the picture. Missing if one bone moves the layer. */
  m?: "puppet";
  /** `sw0`: world matrix of the skeleton layer when the picture was attached to its bones. */
  sw0?: Matrix;
}

/**
 * Connects a pin with the bone that moves it (`b`). The pins bend a layer's picture along a chain of connected bones,
 * such as upper arm and forearm.
 */
export interface PinBone {
  b: string;
  /** `p`: position of the pin in the coordinate system of its bone. */
  p: Pair;
  /** `k`: length of the picture divided by the length of the chain of bones along which the picture is bent. */
  k: number;
  /**
   * `b0`: id of the first of the bones that bend the picture, such as the upper arm. `p0`: position of the joint at
   * which this bone begins, such as the shoulder, in the coordinate system of the bone.
   */
  b0: string;
  p0: Pair;
}

/**
 * Connects one group of a shape layer with the bone that moves it. `s` is the id of the skeleton layer, `b` that of
 * the bone.
 */
export interface GroupBoneBinding {
  s: string;
  b: string;
  /** `k`: matrix that converts positions from the coordinate system of the shape group to that of the bone. */
  k: Matrix;
}

export interface BoneSelection {
  /** Id of the skeleton layer to which the selected bones belong. */
  s: string | null;
  /** Ids of the selected bones, in the order of selection. New drawings are attached to the first one. */
  bones: string[];
}

/**
 * Remembers where everything that is attached to a skeleton appears in the composition. After the user has edited the
 * joints, the pictures are moved back to these places.
 */
export interface FrozenBindings {
  /** Time in seconds at which the positions below were stored. */
  t: number;
  /** Layers that are moved by one bone. `l`: id of the layer. `b`: id of the bone. `W`: world matrix of the layer. */
  rigid: { l: string; b: string; W: Matrix }[];
  /**
   * Layers whose picture is bent by several bones. `l`: id of the layer. `pins`: points of the picture that move with a
   * bone. `w`: position of the pin in the composition. `wr`: position of the joint at which the first of the bones
   * begins, such as the shoulder.
   */
  puppet: { l: string; pins: { id: string; w: Pair; wr: Pair | null }[] }[];
  /**
   * Groups of shape layers that are moved by one bone. `l`: id of the layer. `gid`: id of the group. `b`: id of the
   * bone. `W`: world matrix of the group.
   */
  groups: { l: string; gid: string; b: string; W: Matrix }[];
}

/**
 * How a bone affects a picture: "rigid" moves the whole picture, "puppet" bends it softly, and "hard" bends it only
 * near the joints.
 */
export type BindingMark = "rigid" | "puppet" | "hard";

export interface AttachOptions {
  /** Whether attaching a picture first moves and rotates it, so that it lies along its bones. */
  snap?: boolean;
}

export interface ScreenBone {
  b: BoneDef;
  /** `a`, `z`: positions of the bone's root joint and tip joint in the viewer, in pixels. */
  a: Pair;
  z: Pair;
  /** `wa`, `wz`: positions of the bone's root joint and tip joint in the composition. */
  wa: Pair;
  wz: Pair;
  /** Depth of the side of the body to which the bone belongs: 0 is far from the viewer, 1 the middle, 2 near. */
  d: number;
}

export interface RestBox {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

export interface BoxHandle {
  i: number;
  /**
   * Position of this handle on the skeleton's bounding box: (0, 0) is the top left corner, (1, 1) the bottom right.
   */
  u: number;
  w: number;
  /** Position of the handle in the viewer, in pixels. */
  x: number;
  y: number;
}

export interface SkeletonApi {
  /** The bones that the user has selected. The selection is never saved. */
  sel: BoneSelection;
  /** Whether the user is moving the joints to fit the skeleton to a picture. */
  editJoints: boolean;
  /** Whether the user is drawing the bones of a new skeleton. */
  drawMode: boolean;
  /** Id of the bone that the user's next drag draws. */
  drawTarget: string | null;

  // Structure and pose of the skeleton.
  isSkeleton(layer: Pick<Layer, "type"> | null | undefined): boolean;
  BONES: readonly BoneDef[];
  /** The definitions in `BONES`, by bone id. */
  BY: Readonly<Record<string, BoneDef>>;
  /** The directions from which a skeleton can be seen: from the front, from the side, and between them. */
  VIEWS: readonly ViewDef[];
  /** The usual positions of all joints in each view. */
  PRESETS: Readonly<Record<ViewId, Joints>>;
  /** The bone that corresponds to each standard body part of a character. */
  PART2BONE: Readonly<Record<string, string>>;
  joints(skeleton: Layer, view?: ViewId): Joints;
  allJointSets(skeleton: Layer): Record<string, Joints>;
  setJointRest(skeleton: Layer, joint: string, place: Pair): void;
  isOn(skeleton: Layer, bone: string): boolean;
  onBones(skeleton: Layer): BoneDef[];
  /**
   * Returns the id of the nearest bone above this one (its parent, the parent's parent and so on) that the skeleton
   * contains. Null if there is none.
   */
  effParent(skeleton: Layer, bone: string): string | null;
  solve(skeleton: Layer, t?: number): SkeletonPose;
  boneWorld(skeleton: Layer | null, bone: string, t?: number): Matrix | null;
  jointWorld(pose: SkeletonPose, joint: string): Pair | null;
  /** Returns the name of the joint about which the whole skeleton is moved and scaled. */
  rigRoot(skeleton: Layer): string | null;
  rootWorld(skeleton: Layer, t?: number): Pair | null;
  /** Moves the layer's anchor to the root joint. The skeleton doesn't move. */
  anchorToHip(skeleton: Layer, t?: number): void;
  /** Returns the skeletons that move the layer, or parts of it. The nearest one comes first. */
  skeletonsOf(layer: Layer): Layer[];
  /**
   * Returns the skeleton that the skeleton tools change: the one whose bones or pictures are selected, else one that is
   * visible.
   */
  activeSkel(): Layer | null;

  // Attaching pictures to bones. Call these functions inside `App.edit`, which makes an undo step.
  /** Attaches a layer to one bone, which moves the whole layer. */
  attachRigid(layer: Layer, skeleton: Layer | null, bone: string, options?: AttachOptions): boolean;
  /**
   * Attaches a layer to several connected bones, which bend the layer's picture. With `hard`, they bend it only near
   * the joints.
   */
  attachPuppet(
    layer: Layer,
    skeleton: Layer | null,
    chain: string[],
    options?: AttachOptions & { hard?: boolean },
  ): boolean;
  attachGroup(layer: Layer, group: string, skeleton: Layer | null, bone: string): boolean;
  detachLayer(layer: Layer | null, t?: number): void;
  detachGroup(layer: Layer | null, group: string, t?: number): void;
  /** Sorts the ids of connected bones from parent to child. Returns null if the bones branch or aren't connected. */
  chainOf(bones: readonly string[], skeleton?: Layer | null): string[] | null;
  /** Whether bones bend the layer's picture only near the joints. */
  isHard(layer: Layer): boolean;
  /** Returns the position to which a bone has moved the pin, or null if no bone moves the pin. */
  pinNow(layer: Layer, pin: { bone?: PinBone }, t: number): Pair | null;
  /**
   * Remembers where the attached pictures are. After the joints were edited, `rebindAttached` moves them back there.
   */
  captureBindings(skeleton: Layer | null, t?: number): FrozenBindings;
  rebindAttached(skeleton: Layer | null, frozen: FrozenBindings | null, t?: number): void;
  /** Changes the z-order: pictures on the near side of the body come in front of those on the far side. */
  restack(skeleton: Layer): void;

  // Commands that change the skeleton.
  create(view?: ViewId, options?: { custom?: boolean }): Layer;
  setView(skeleton: Layer | null, view: string): void;
  flipSide(skeleton: Layer | null): void;
  nameToBone(name: string): string | null;
  autoAttachByName(): number;
  /** Sets keyframes at the playhead for all bones that the skeleton uses. */
  keyPose(skeleton: Layer | null): void;
  /** Sets keyframes for the selected bones and all their descendants. Returns the number of keyframes. */
  keyBranch(skeleton?: Layer | null, bones?: readonly string[]): number;
  branchOf(skeleton: Layer, bones: readonly string[]): string[];
  /**
   * Changes how bones affect the selected layer: either one bone moves the whole layer, or two neighbouring bones
   * bend its picture.
   */
  toggleMode(): void;
  /**
   * Makes bones bend the picture of the selected layer only near the joints (`on`), or softly everywhere. Without
   * `on`, changes to the other kind. Returns false if this isn't possible.
   */
  hardMode(on?: boolean): boolean;
  menuItems(): PopupMenuItem[];

  // Selecting, drawing and scaling bones in the viewer.
  setBones(skeleton: Layer | null, bones: readonly string[], options?: { keepLayers?: boolean }): void;
  setDrawMode(on: boolean, bone?: string): void;
  attachSelectedTo(layer: Layer, skeleton: Layer | null, group: string | null): boolean;
  /** Moves the joints of a bone to two positions in the composition. */
  placeBone(skeleton: Layer, bone: string, root: Pair, tip: Pair): boolean;
  /** Scales the whole skeleton. Its root joint stays at the position `fixed` of the composition. */
  setRigScale(skeleton: Layer, scale: Pair, fixed: Pair | null, t?: number): void;
  /** Radius in pixels of the handle that moves the whole skeleton. */
  MOVE_R: number;
  screenBones(skeleton: Layer, viewer: ViewerApi): { pose: SkeletonPose; bones: ScreenBone[] };
  /** Returns the ids of the bones near a point of the viewer, in pixels. */
  bonesAt(skeleton: Layer, viewer: ViewerApi, x: number, y: number, reach?: number): string[];
  jointAt(skeleton: Layer, viewer: ViewerApi, x: number, y: number, reach?: number): string | null;
  moveHandle(skeleton: Layer, viewer: ViewerApi): { x: number; y: number; r: number } | null;
  handleHit(skeleton: Layer, viewer: ViewerApi, x: number, y: number): boolean;
  /** Returns the bounding box of the skeleton's joints at rest, in coordinates of the skeleton layer. */
  restBox(skeleton: Layer): RestBox | null;
  /**
   * Returns the skeleton's bounding box (`box`), the corners of this box (`c`) and the handles for scaling the
   * skeleton (`h`). Corners and handles are in pixels of the viewer.
   */
  boxHandles(skeleton: Layer, viewer: ViewerApi): { box: RestBox; c: Pair[]; h: BoxHandle[] } | null;

  refreshHud(): void;
  /**
   * Returns a character whose body parts are the skeleton's bones, so that motions for characters work on skeletons.
   */
  proxyChar(skeleton: Layer): CharHandle;
}

declare module "../../core/records" {
  interface Layer {
    bone?: BoneBinding;
  }
}

declare module "./puppet-api" {
  interface PuppetPin {
    /** The bone that moves the pin. Missing if no bone moves it. */
    bone?: PinBone;
  }
}

declare module "../shapes/shape-layer-api" {
  interface GroupStore {
    /** The bone that moves the shape group. */
    bone?: GroupBoneBinding;
  }
}

declare module "../../core/app" {
  interface Namespaces {
    Skeleton?: SkeletonApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "skeleton:sel": BoneSelection;
  }
}

const start = {
  sel: { s: null, bones: [] },
  editJoints: false,
  drawMode: false,
  drawTarget: null,
} satisfies Partial<SkeletonApi>;

export type SkeletonStart = keyof typeof start;

/** Virtual skeletons: their bones move and bend the pictures that are attached to them. */
export const Skeleton = { ...start } as Partial<SkeletonApi> as SkeletonApi;
App.Skeleton = Skeleton;
