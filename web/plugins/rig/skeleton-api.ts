import { App } from "../../core/app";
import type { PopupMenuItem } from "../../core/defs";
import type { Pair } from "../../core/geometry";
import type { ViewerApi } from "../../core/ports";
import type { Layer, Matrix } from "../../core/records";
import type { CharHandle } from "../characters/auto-rig-api";

export type ViewId = "front" | "q34" | "side";
/** The character's own left and right; C is the middle. */
export type Side = "L" | "R" | "C";

/** A bone runs from its root joint, about which it turns, to its tip joint. */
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

/** What a skeleton layer keeps. Rest joints stand in the layer's coordinates. */
export interface SkeletonData {
  view: ViewId;
  /** The side that is turned away from the viewer, in every view but the front one. */
  far: "L" | "R";
  /** The preset joints times this are layer units. */
  k: number;
  /** Edited rest joints of a view, all of them. */
  jv: Partial<Record<ViewId, Joints>>;
  /** Rotations without keyframes, in degrees. */
  rot: Record<string, number>;
  hideFar: boolean;
  lockFar: boolean;
  /** Only on a skeleton that the user draws: the bones drawn so far. */
  drawn?: Record<string, 1>;
  /** Its rest joints, the same in every view. */
  cj?: Joints;
}

export interface SkeletonPose {
  /** The skeleton layer's world matrix. */
  SW: Matrix;
  J: Joints;
  /** From the figure at rest to the posed one, for each bone. */
  pose: Record<string, Matrix>;
  /** From each bone's frame to the composition. */
  world: Record<string, Matrix>;
}

/** What a layer hangs on: one bone, or a chain of bones that bends its picture. */
export interface BoneBinding {
  /** The skeleton layer. */
  s: string;
  b?: string;
  /** From parent to child. */
  chain?: string[];
  m?: "puppet";
  /** The skeleton layer's world matrix when the picture was bound. */
  sw0?: Matrix;
}

/** What drives a pin of a bent picture. */
export interface PinBone {
  b: string;
  /** In the frame of `b`. */
  p: Pair;
  /** The picture's length over the chain's. */
  k: number;
  /** The first bone of the chain, and the chain's first joint in its frame. */
  b0: string;
  p0: Pair;
}

/** What carries one group of a shape layer. */
export interface GroupBoneBinding {
  s: string;
  b: string;
  /** From what the group stands in to the bone's frame. */
  k: Matrix;
}

export interface BoneSelection {
  s: string | null;
  /** In the order in which they were picked; new drawings hang on the first. */
  bones: string[];
}

/** Where everything bound stands in the composition, so that it can stay there while joints are edited. */
export interface FrozenBindings {
  t: number;
  rigid: { l: string; b: string; W: Matrix }[];
  puppet: { l: string; pins: { id: string; w: Pair; wr: Pair | null }[] }[];
  groups: { l: string; gid: string; b: string; W: Matrix }[];
}

export type BindingMark = "rigid" | "puppet" | "hard";

export interface AttachOptions {
  /** Lays the picture along the bones first. */
  snap?: boolean;
}

export interface ScreenBone {
  b: BoneDef;
  /** Root and tip on the stage. */
  a: Pair;
  z: Pair;
  /** The same in the composition. */
  wa: Pair;
  wz: Pair;
  /** 0 far, 1 in the middle, 2 near. */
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
  /** Where on the box, from 0 to 1. */
  u: number;
  w: number;
  x: number;
  y: number;
}

export interface SkeletonApi {
  /** The chosen bones and what the pointer does with them; never saved. */
  sel: BoneSelection;
  editJoints: boolean;
  drawMode: boolean;
  /** The bone that the next drag draws. */
  drawTarget: string | null;

  // the figure
  isSkeleton(layer: Pick<Layer, "type"> | null | undefined): boolean;
  BONES: readonly BoneDef[];
  BY: Readonly<Record<string, BoneDef>>;
  VIEWS: readonly ViewDef[];
  PRESETS: Readonly<Record<ViewId, Joints>>;
  /** The bone that moves with each standard part of a character. */
  PART2BONE: Readonly<Record<string, string>>;
  joints(s: Layer, view?: ViewId): Joints;
  allJointSets(s: Layer): Record<string, Joints>;
  setJointRest(s: Layer, joint: string, place: Pair): void;
  isOn(s: Layer, bone: string): boolean;
  onBones(s: Layer): BoneDef[];
  /** The nearest bone in use above this one. */
  effParent(s: Layer, bone: string): string | null;
  solve(s: Layer, t?: number): SkeletonPose;
  boneWorld(s: Layer | null, bone: string, t?: number): Matrix | null;
  jointWorld(pose: SkeletonPose, joint: string): Pair | null;
  /** The joint that the whole figure is moved and scaled by. */
  rigRoot(s: Layer): string | null;
  rootWorld(s: Layer, t?: number): Pair | null;
  /** Puts the layer's anchor on that joint; nothing moves. */
  anchorToHip(s: Layer, t?: number): void;
  /** The skeleton that the tools work on. */
  activeSkel(): Layer | null;

  // bindings; they run inside an edit of their caller
  attachRigid(layer: Layer, s: Layer | null, bone: string, options?: AttachOptions): boolean;
  attachPuppet(
    layer: Layer,
    s: Layer | null,
    chain: string[],
    options?: AttachOptions & { hard?: boolean },
  ): boolean;
  attachGroup(layer: Layer, group: string, s: Layer | null, bone: string): boolean;
  detachLayer(layer: Layer | null, t?: number): void;
  detachGroup(layer: Layer | null, group: string, t?: number): void;
  /** The bones in a row from parent to child; null when they are not neighbours. */
  chainOf(bones: readonly string[], s?: Layer | null): string[] | null;
  isHard(layer: Layer): boolean;
  pinNow(layer: Layer, pin: { bone?: PinBone }, t: number): Pair | null;
  captureBindings(s: Layer | null, t?: number): FrozenBindings;
  rebindAttached(s: Layer | null, frozen: FrozenBindings | null, t?: number): void;
  /** Brings what hangs on the near side in front of what hangs on the far one. */
  restack(s: Layer): void;

  // edits
  create(view?: ViewId, options?: { custom?: boolean }): Layer;
  setView(s: Layer | null, view: string): void;
  flipSide(s: Layer | null): void;
  nameToBone(name: string): string | null;
  autoAttachByName(): number;
  /** Keys all bones in use at the playhead. */
  keyPose(s: Layer | null): void;
  /** Keys the chosen bones and all below them. */
  keyBranch(s?: Layer | null, bones?: readonly string[]): number;
  branchOf(s: Layer, bones: readonly string[]): string[];
  toggleMode(): void;
  hardMode(on?: boolean): boolean;
  menuItems(): PopupMenuItem[];

  // on the picture; places are stage pixels
  setBones(s: Layer | null, bones: readonly string[], options?: { keepLayers?: boolean }): void;
  setDrawMode(on: boolean, bone?: string): void;
  attachSelectedTo(layer: Layer, s: Layer | null, group: string | null): boolean;
  placeBone(s: Layer, bone: string, root: Pair, tip: Pair): boolean;
  /** Scales the whole figure about its root joint, which stays at `fixed`. */
  setRigScale(s: Layer, scale: Pair, fixed: Pair | null, t?: number): void;
  MOVE_R: number;
  screenBones(s: Layer, viewer: ViewerApi): { pose: SkeletonPose; bones: ScreenBone[] };
  bonesAt(s: Layer, viewer: ViewerApi, x: number, y: number, reach?: number): string[];
  jointAt(s: Layer, viewer: ViewerApi, x: number, y: number, reach?: number): string | null;
  moveHandle(s: Layer, viewer: ViewerApi): { x: number; y: number; r: number } | null;
  handleHit(s: Layer, viewer: ViewerApi, x: number, y: number): boolean;
  restBox(s: Layer): RestBox | null;
  boxHandles(s: Layer, viewer: ViewerApi): { box: RestBox; c: Pair[]; h: BoxHandle[] } | null;

  refreshHud(): void;
  /** The skeleton as a character of one layer for each part, for motions that were made for those. */
  proxyChar(s: Layer): CharHandle;
}

declare module "../../core/records" {
  interface Layer {
    bone?: BoneBinding;
  }
}

declare module "./puppet-api" {
  interface PuppetPin {
    /** Set by the skeleton that drives the pin. */
    bone?: PinBone;
  }
}

declare module "../shapes/shape-layer-api" {
  interface GroupStore {
    /** The bone that carries the group. */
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

/** Virtual skeletons: figures that pose what hangs on their bones. */
export const Skeleton = { ...start } as Partial<SkeletonApi> as SkeletonApi;
App.Skeleton = Skeleton;
