import type { PopupMenuItem, SectionPort } from "./defs";
import type { Composition, Keyframe, Layer } from "./records";

export interface SavedView {
  zoom: number;
  /** The composition point at the centre of the view. */
  cx: number;
  cy: number;
  fit: boolean;
}

/**
 * Namespaces of the last folders that earlier ones call through `App`. Each owner adds its members with
 * `declare module "…/core/ports" { interface ViewerApi { … } }`.
 */
export interface ViewerApi {
  /** The composition on show: the parent while a nested one is edited in place. */
  dispComp(): Composition | null;
  /** Zoom and place of every composition shown so far, for the saved document. */
  exportViews(): Record<string, SavedView> | undefined;
  /** Forgets all views and takes the saved ones. */
  resetViews(saved?: Record<string, SavedView>): void;
  /** Redraws the tool's handles, selections and guides over the picture. */
  drawOverlay(): void;
}

/** Saving and opening project files. */
export interface ProjectFileApi {
  /** True when written; false when cancelled or failed, which it reports itself. `retry`: give up after this one. */
  save(asNew?: boolean, retry?: boolean): Promise<boolean>;
  open(): Promise<unknown>;
}

/** The library of stored projects. Earlier folders ask whether it is there: the editor also runs without it. */
export interface ProjectsApi {
  /** False where the page has no database, the user switched the library off, or a machine drives the page. */
  enabled(): boolean;
  /** Stores the open project and starts a new one. False when the user kept the open one. */
  create(): Promise<boolean>;
  /** Stores the open project and shows the home screen. */
  back(): Promise<unknown>;
  /** Gives media whose files can't be read any more the library's copies; answers the ids that it could help. */
  recoverMedia(ids: readonly string[]): Promise<string[]>;
}

/** The offline app for tablets. */
export interface PwaApi {
  db: { get(key: string): Promise<unknown> };
  /** The project library has taken over from the app's own copy of the open project. */
  disableLegacyAutosave?: boolean;
}

/** A keyframe and where it stood when an edit began. */
export interface HeldKey {
  key: Keyframe;
  t: number;
}

/** What moves along when an edit takes time away or puts time in, as it stood when the edit began. */
export interface Shift {
  movers: { layer: Layer; start: number; keys: HeldKey[] }[];
  /** Clips that run across the edit point: they stay, and of their keyframes only the later ones move. */
  spanners: { layer: Layer; props: { prop: string; stays: Keyframe[]; moves: HeldKey[] }[] }[];
  /** The most negative shift that lets no clips overlap. */
  minDelta: number;
  /** The edited row takes part: no clip on it is locked. */
  ownRow: boolean;
  /** Shifts everything by so many seconds from where it stood when the edit began. */
  apply(delta: number): void;
}

export interface RippleContext extends Shift {
  /** Only gaps that the edit opens close; nothing is pushed later. */
  closeOnly: boolean;
}

/** 0 off, 1 along the edited row, 2 along all rows. */
export type RippleMode = 0 | 1 | 2;

/** Edits that let the later clips follow. */
export interface RippleApi {
  /** Null when no ripple edit is on. */
  prepare(
    layer: Layer | null,
    t: number,
    options?: { mode?: RippleMode; rowId?: string; exclude?: readonly string[] },
  ): RippleContext | null;
  /** How far edits reach now. Magnetic snapping alone lets the edited row close up. */
  editMode(): RippleMode;
  mode(): RippleMode;
  /** Removes clips and closes their time; false when no ripple edit is on, and nothing is removed. */
  rippleDelete(ids: readonly string[]): boolean;
  /** Trims at a time and closes the gap; false when the layer is left to an ordinary trim. */
  trimAt(layer: Layer, t: number, side: "in" | "out"): boolean;
  /** Trims several layers as one edit; answers those that are left to an ordinary trim. */
  trimAllAt(layers: readonly Layer[], t: number, side: "in" | "out"): Layer[];
}

/** Animated volumes and fades. Without it, the static volume of each layer counts. */
export interface VolumeApi {
  /** Linear gain of the layer alone, fades included; mute and reverse are not. */
  gainOf(layer: Layer, t: number): number;
}

/** Durations that follow the content. */
export interface AutoFitApi {
  /** Fits every composition that asks for it. `inTx`: inside an edit, which reports the change itself. */
  apply(options?: { inTx?: boolean }): boolean;
}

/** The contact for help and the installation guide. */
export interface SupportApi {
  button(options?: { cls?: string; text?: string; icon?: string }): HTMLElement;
  guide(): void;
}

/** Four-corner distortion and warp grid of a layer's content. */
export interface DistortWarpApi {
  /** Adds its rows to the end of the transform section. */
  buildTransformFields(box: HTMLElement, layer: Layer, section: SectionPort): void;
}

/** Chains of two segments that bend towards a target. */
export interface IKApi {
  /** The layer to move instead of one that a chain bends. */
  redirect(layer: Layer): Layer;
}

/** Selecting keyframes with a rectangle. */
export interface KeySelApi {
  /**
   * Selects the keyframes of the scope's property rows in a rectangle of client pixels; null when there are
   * none. `add` adds them to `base`, the keys selected before. Without a scope: the edited composition's rows.
   */
  boxKeys(
    scope: HTMLElement | null | undefined,
    left: number,
    top: number,
    right: number,
    bottom: number,
    add: boolean,
    base: readonly string[],
  ): { ids: string[]; finish(): void } | null;
}

/** Properties computed by expressions. */
export interface ExprApi {
  has(layer: Layer, prop: string): boolean;
  isOn(layer: Layer, prop: string): boolean;
  /** Why the expression fails; empty while it works. */
  error(layer: Layer, prop: string): string | null | undefined;
  /** Opens or closes the property's editor, which its row then shows or hides. */
  open(layerId: string, prop: string): void;
  isOpen(layerId: string, prop: string): boolean;
  /** The badge of a property row; it calls `open`. */
  button(layerId: string, prop: string): HTMLElement;
  /** The editor that stands under the row while it is open. */
  editor(layerId: string, prop: string): HTMLElement;
}

/** Layers that follow the transform of another one. */
export interface ParentingApi {
  /** A list to choose the layer's parent from. */
  select(layer: Layer): HTMLElement;
}

/** Colour grades. */
export interface ColorApi {
  /** The parameters: each a layer field of that name that can be animated. */
  NAMES: readonly string[];
  isVisual(layer: Layer): boolean;
}

/** The context menu of layers. */
export interface LayerMenuApi {
  build(): PopupMenuItem[];
}

/** Bending layers by pins. */
export interface PuppetApi {
  /** Builds what drawing the layer at a time needs, before anything waits for the picture. */
  warm(layer: Layer, t: number): void;
}

/** Pixels selected on a drawing. */
export interface PixelSelApi {
  has(): boolean;
}

/** The mode for fingers and pens on small devices. */
export interface TouchApi {
  on: boolean;
  /** The keys on the screen: 0 off, 1 for the next press, 2 until they are released. */
  mods?: { shift: number; ctrl: number; alt: number };
  penDown?: boolean;
  /** Writes into the status field of the touch bar. */
  status?(text: string): void;
  /** The status field keeps its text; the memory read-out stays away. */
  _statusText?: boolean;
  /** Makes a button act on a short tap of a finger or pen and on a click of the mouse. */
  _tapBtn(button: HTMLElement, action: () => void): void;
}

declare module "./app" {
  interface Namespaces {
    Puppet?: PuppetApi;
    Touch?: TouchApi;
    PixelSel?: PixelSelApi;
    Ripple?: RippleApi;
    KeySel?: KeySelApi;
    Expr?: ExprApi;
    Parenting?: ParentingApi;
    Color?: ColorApi;
    LayerMenu?: LayerMenuApi;
    IK?: IKApi;
    Viewer: ViewerApi;
    Projects: ProjectsApi;
    ProjectFile: ProjectFileApi;
    Volume?: VolumeApi;
    AutoFit?: AutoFitApi;
    Support?: SupportApi;
    PWA?: PwaApi;
    DistortWarp?: DistortWarpApi;
  }
}
