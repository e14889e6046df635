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
  count: number;
  height: number;
  headRatio: number;
  suggest: SkeletonKind;
  root: PartName | null;
  usable: boolean;
}

export type RigReport =
  { ok: false; plan: RigPlan } | { ok: true; plan: RigPlan; root: Layer; skeleton: SkeletonKind };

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

/** Characters of standard parts. Their motions add members of their own. */
export interface CharRigApi {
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
  plan(layers: readonly Layer[], time: number, options?: { keepAnchors?: boolean }): RigPlan;
  /** As one undo step. */
  rig(options?: { target?: RigTarget; skeleton?: SkeletonKind; keepAnchors?: boolean }): RigReport;
  /** For a composition that was just filled; runs inside the caller's edit. Null when it holds no character. */
  autoRigComp(compId: string): RigReport | null;
  /** Where the selection asks for a character to be made. */
  rigTarget(): RigTarget;
  /** The character that the selection means. */
  findChar(): CharHandle | null;
  reportText(report: RigReport & { ok: true }): string;
  rigDialog(): void;

  /** Runs synchronous work with the composition open, as `Project.withComp`. */
  withComp<T>(compId: string | null | undefined, work: () => T): T;
  /** The playhead in the composition that the layer shows; without a layer, the playhead itself. */
  localTime(cl: Layer | null | undefined): number;
  /** The character's root that the layer hangs on. */
  rootOfLayer(layer: Layer, layers: readonly Layer[]): Layer | null;
  rootsIn(layers: readonly Layer[]): Layer[];
  /** Parts with other pictures, as one undo step; null when the characters are of different kinds. */
  swapParts(character: CharHandle, source: SwapSource, groups: readonly string[]): SwapResult | null;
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
