import type { Box } from "./box";
import type { AppObject } from "./object";
import type { Ordered } from "./ordered";
import type { ViewerApi } from "./ports";
import type { Composition, Layer, LayerData, LayerSize } from "./records";

/**
 * What a feature hands to the registration functions. An absent callback is skipped by its caller.
 * `Given` leaves out what registration fills in.
 */
export type Given<T, Filled extends keyof T> = Omit<T, Filled> & Partial<Pick<T, Filled>>;

/** One combination such as "Ctrl+P", or several. */
export type KeySpec = string | string[];

/** How a number field came to a value. */
export interface FieldInfo {
  typed?: boolean;
  scrub?: boolean;
  /** The first change of a drag. */
  first?: boolean;
  /** The value when the drag began. */
  v0?: number;
}

// biome-ignore lint/suspicious/noExplicitAny: a form holds values of every field type
export type FieldValue = any;

/** A row of a form built from data: tool options, fields of a layer type, export options. */
export interface SchemaItem {
  /** number, text (when absent), textarea, color, select, checkbox, range or button. */
  type?: string;
  label?: string;
  /** Said in the row's tooltip. */
  description?: string;
  /** The name under which the form's owner reads and writes the value. */
  key?: string;
  default?: unknown;
  min?: number;
  max?: number;
  /** Number: change per pixel of drag; range: the slider's step. */
  step?: number;
  /** What a typed 0 stands for, where the number can't be 0; the smallest one when absent. */
  zero?: number;
  /** Digits after the point of a number; follows from `step` when absent. */
  decimals?: number;
  suffix?: string;
  options?: readonly (string | number | readonly [string | number, string])[];
  placeholder?: string;
  /** Visible lines of a text area. */
  rows?: number;
  /** A check box without a labelled row. */
  inline?: boolean;
  /** Asked once, when the form is built. */
  when?(): boolean;
  get?(): FieldValue;
  set?(value: FieldValue, info?: FieldInfo): void;
  run?(): void;
}

/** A pointer event as tools see it. */
export interface ToolEvent {
  button: number;
  shift: boolean;
  ctrl: boolean;
  alt: boolean;
  /** In pixels of the edited composition. */
  x: number;
  y: number;
  /** In pixels of the stage. */
  sx: number;
  sy: number;
  pressure: number;
  tiltX: number;
  tiltY: number;
  viewer: ViewerApi;
  raw: PointerEvent | MouseEvent;
}

/**
 * How a drag ends before its release. "cancel" (Escape, a lost pointer) takes back what it did; "interrupt" (another
 * tool, undo, another document) keeps and records it.
 */
export type DragBreak = "cancel" | "interrupt";

/** Follows a press on the picture until its end; exactly one of `up` and `end` is called last. */
export interface PressOwner {
  /** It changes the view only: playback, saving and what else waits for the end of an edit need not wait. */
  viewOnly?: boolean;
  /** Gets every sample of the pointer, also those between two frames. */
  move?(event: ToolEvent): void;
  up?(event: ToolEvent): void;
  end?(why: DragBreak): void;
}

/**
 * Somebody who may take a press on the picture before the current tool, and then owns the drag to its end. The touch
 * interface with its `Viewer.inputHook` comes first.
 */
export interface PressDef extends Ordered {
  order: number;
  /** Only asked while one of these tools is the current one; absent: with every tool. */
  tools?: readonly string[];
  /** Takes the press by answering its owner. */
  press(event: ToolEvent): PressOwner | null | undefined;
  /** The pointer moves without a press: true when it stands on something that would take one, the cursor is set. */
  hover?(event: ToolEvent): boolean;
}

export interface ToolDef {
  id: string;
  label: string;
  icon?: string;
  shortcut?: KeySpec;
  group: string;
  order: number;
  cursor: string;
  options: SchemaItem[];
  dynamicOptions?: boolean;
  hint?: string;
  hidden?: boolean;
  redirect?: string;
  redirectNote?: boolean;
  usesAlt?: boolean | ((event: PointerEvent) => boolean);
  /** Where the menubar offers it. */
  menu?: MenuPlace;
  onActivate?(): void;
  onDeactivate?(): void;
  onPointerDown?(event: ToolEvent): void;
  onPointerMove?(event: ToolEvent): void;
  onPointerUp?(event: ToolEvent): void;
  /** The drag that a press began ended without a release: no `onPointerUp` follows. */
  onCancel?(why: DragBreak): void;
  drawOverlay?(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void;
}

export type DockSlot = "left" | "center" | "right" | "right2" | "bottom";

export interface PanelInstance {
  key: string;
}

/** What a panel answers to the layout. */
export interface PanelApi {
  onShow?(): void;
  onActivated?(): void;
  onClose?(): void;
}

export interface PanelDef {
  id: string;
  title: string | (() => string);
  dock: DockSlot;
  order: number;
  visible: boolean;
  startHidden?: boolean;
  multi?: boolean;
  defaultKey?(): string;
  alive?(key: string): boolean;
  instanceTitle?(key: string): string;
  create(body: HTMLElement, app: AppObject, instance: PanelInstance | null): PanelApi | void;
}

export interface LayerTypeDef {
  id: string;
  label: string;
  icon?: string;
  color: string;
  creatable: boolean;
  commandLabel?: string;
  shortcut?: KeySpec;
  mediaKind?: "video" | "image" | "audio";
  hasAudio?: boolean;
  defaultDuration?: number;
  /** A new layer lasts to the end of the composition, where that is not too near for it. */
  lastsToEnd?: boolean;
  /** The user's new layers of this type lie below all others, from the composition's beginning to its end. */
  background?: boolean;
  originAtCenter?: boolean;
  /** False: layers of this type never draw pixels that could be graded or bent. */
  visual?: boolean;
  properties?: SchemaItem[];
  create?(layer: Layer, options: Record<string, unknown>): void;
  init?(layer: Layer): void;
  getSize?(layer: Layer, time: number): LayerSize | null | undefined;
  draw?(ctx: CanvasRenderingContext2D, layer: Layer, time: number, size: LayerSize): void;
  hit?(layer: Layer, time: number, x: number, y: number): boolean;
  /** Pointed at anywhere in its frame, as between the letters of a text; others where something is painted. */
  solid?: boolean;
  /** Saves what the runtime part holds, which then is the original and is never made anew. */
  serialize?(layer: Layer): LayerData;
  onDuplicate?(source: Layer, copy: Layer): void;
  /** Puts the cursor into the selected layer's text: after its creation, and on a double press on the picture. */
  startTyping?(): void;
  whenReady?(layer: Layer): Promise<unknown> | null | void;
  mediaEl?(layer: Layer): HTMLVideoElement | HTMLAudioElement | null;
  mediaDuration?(layer: Layer): number;
  decorateBar?(bar: HTMLElement, layer: Layer, pixelsPerSecond: number): void;
  drawGuide?(
    ctx: CanvasRenderingContext2D,
    layer: Layer,
    viewer: ViewerApi,
    corners: { x: number; y: number }[],
  ): void;
  /** The child composition drawn at the layer's time; only types that show a composition have it. */
  renderTo?(layer: Layer, time: number): HTMLCanvasElement | null;
  /**
   * Of the composition that the layer shows, only this layer is seen, whatever its own time; null when none is. Types
   * without an answer show all layers at their time.
   */
  shownInside?(layer: Layer, time: number): Layer | null;
  /** The picture that fills the layer's box at a time, for those who bend or copy it; null while there is none. */
  picture?(layer: Layer, time: number): CanvasImageSource | null;
  /**
   * Nothing that is drawn lies on other paint of the same layer, as letters do on their outline: the layer can fade while
   * it is drawn. Types with a `picture` need not say so; others are drawn whole first.
   */
  paintsOnce?(layer: Layer, time: number): boolean;
  /** Nothing outside of this box is drawn, in layer coordinates; null: nothing at all, undefined: nobody knows. */
  painted?(layer: Layer, time: number): Box | null | undefined;
  /** All that is drawn is the picture, or made from `data`, and it stays as it is until another takes its place or "layer:pixels" comes. */
  isStill?(layer: Layer): boolean;
  /** What other layers decide of the picture, as bones do that carry parts of it: the same as long as it looks the same. */
  fromOthers?(layer: Layer, time: number): unknown;
  /** The layer is still to be seen in a frame for which it was not drawn anew. */
  onShow?(layer: Layer): void;
}

export interface HoldInfo {
  /** Milliseconds since the press. */
  dur: number;
  /** The pointer was dragged or pressed meanwhile. */
  moved: boolean;
  /** The release was lost, for example to another window. */
  cancel: boolean;
}

export interface HoldDef {
  down?(event: KeyboardEvent): void;
  up?(event: undefined, info: HoldInfo): void;
}

/** The parts of the layers' context menu in their order: the top of it, then a flyout each. */
export const LAYER_MENU = {
  top: "",
  cut: "Cắt & thời gian",
  transform: "Biến đổi",
  look: "Hiệu ứng & màu",
  masks: "Mặt nạ / Track matte",
  sound: "Âm thanh",
  keys: "Keyframe",
  order: "Thứ tự",
  rows: "Hàng / lớp",
  nesting: "Nhóm / Bố cục",
  rig: "Rigging & khẩu hình",
} as const;

export type LayerMenuPart = keyof typeof LAYER_MENU;

/** Entries of the layers' context menu that are no commands. */
export interface LayerMenuItems extends Ordered {
  part: LayerMenuPart;
  items(): PopupMenuItem[];
}

/** "line" draws one above the entry. */
export type MenuPlace = readonly [menu: string, order: number, line?: "line"];

export interface CommandDef {
  id: string;
  label: string;
  shortcut?: KeySpec;
  category?: string;
  run(args?: unknown): unknown;
  enabled?(): boolean;
  checked?(): boolean;
  contexts?: string[];
  /** Where layers offer it in their context menu: the part and the order there. Others of context "layer" follow. */
  layerMenu?: readonly [part: LayerMenuPart, order: number];
  /** Its place in the menus of the menubar, or its places. */
  menu?: MenuPlace | readonly MenuPlace[];
  toolbar?: "main" | "timeline";
  icon?: string;
  order?: number;
  short?: string;
  title?(): string;
  /** Which state a switch of several states is in: its toolbar button has a look for each. */
  state?(): number;
  /** The command takes its key only while this answers true, and may share the key with others. */
  when?(): boolean;
  /** Among the commands that share a key by `when`, higher ones are asked first. */
  priority?: number;
  /** Makes the command's key a hold key: the command acts while the key is down. */
  hold?: HoldDef;
  /** Id of the command that a quick tap of a hold key runs. */
  tap?: string;
}

export interface MenuDef {
  id: string;
  label?: string;
  order: number;
}

/** An entry of a popup menu. `enabled` and `checked` are asked once, when the menu is built. */
export interface PopupMenuItem {
  label?: string;
  shortcut?: string;
  run?(): void;
  enabled?(): boolean;
  checked?(): boolean;
  separator?: boolean;
  submenu?: PopupMenuItem[] | (() => PopupMenuItem[]);
}

export interface MenuItemDef extends Ordered {
  menu: string;
  order: number;
  /** For plugins from outside: a command of the house names its place itself. */
  command?: string;
  label?: string;
  run?(): void;
  shortcut?: string;
  separatorBefore?: boolean;
  enabled?(): boolean;
  checked?(): boolean;
  submenu?: PopupMenuItem[] | (() => PopupMenuItem[]);
}

/** The folder that the user chose for an export of several files. */
export interface ExportFolder {
  name: string;
  /** `path` stands below the folder, its parts parted by "/"; folders that are missing are made. */
  write(path: string, content: Blob): Promise<void>;
}

export interface ExportContext {
  /** The open composition. */
  comp: Composition;
  /** A value for every option with a key. */
  options: Record<string, unknown>;
  onProgress(fraction: number, message?: string): void;
  signal: AbortSignal | null;
  /** Present when `target` asked for a folder and this machine lets the user choose one. */
  folder?: ExportFolder | null;
}

/** What an exporter made. Without `blob` it wrote its output itself or was cancelled. */
export interface ExportResult {
  blob?: Blob | null;
  filename?: string;
  cancelled?: boolean;
  /** Shown after the outcome. */
  info?: string;
  /** The name of the chosen file that was written. */
  savedTo?: string;
  /** Why the chosen file could not be written; it was downloaded instead. */
  saveError?: string;
}

export interface ExporterDef {
  id: string;
  label: string;
  description?: string;
  options: SchemaItem[];
  order: number;
  /** What the user is asked for with these options; a file when absent. */
  target?(options: Record<string, unknown>): "file" | "folder";
  ext?: string;
  extFor?(options: Record<string, unknown>): string;
  /** The name to suggest, without extension; by default the composition's. */
  baseName?(): string;
  instant?: boolean;
  /** Asks what the user has to know before a place for the file is chosen; false: no export. */
  agree?(options: Record<string, unknown>): boolean | Promise<boolean>;
  run(context: ExportContext): ExportResult | Promise<ExportResult>;
}

/** What a property section gets to build its fields; its members are added by the Properties panel. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface SectionPort {}

export interface PropertySectionDef {
  id: string;
  title?: string;
  order: number;
  appliesTo(layer: Layer): boolean;
  collapsed?: boolean;
  build(container: HTMLElement, layer: Layer, section: SectionPort): void;
}

export interface FileHandlerDef {
  id: string;
  order?: number;
  accept?: string;
  test(file: File): boolean;
  /** The `format` that the handler's JSON files name: such a file comes here whatever it is called. */
  format?: string;
  handle(file: File, options: Record<string, unknown>): Promise<unknown>;
}

export interface ToolbarWidgetDef {
  id: string;
  order: number;
  build(container: HTMLElement, app: AppObject): void;
  visible?(): boolean;
  refresh?(container: HTMLElement): void;
}

export interface PluginDef {
  id: string;
  name?: string;
  description?: string;
  init?(app: AppObject): void;
  _loaded?: boolean;
  _error?: unknown;
}

/** Draws the layer's content itself and answers true, or leaves it to the next hook and the type. */
export type DrawHook = (
  ctx: CanvasRenderingContext2D,
  layer: Layer,
  time: number,
  size: LayerSize,
) => boolean | void;

export interface DrawHookPlace extends Ordered {
  /** False for layers that the hook leaves alone at all times; absent: it may draw any. */
  needed?(layer: Layer): boolean;
}

export interface DrawHookDef extends DrawHookPlace {
  run: DrawHook;
}

export interface LayerState {
  pos: [number, number];
  scale: [number, number];
  anchor: [number, number];
  /** Degrees. */
  rot: number;
  /** 0 to 1, fades included. */
  opacity: number;
  /** The fade factor alone; sound is scaled by it. */
  fade: number;
}

/** Changes the state of a layer at a time in place. */
export type StateModifier = (layer: Layer, time: number, state: LayerState) => void;

export interface StateModifierPlace extends Ordered {
  /**
   * What the modifier changes of this layer at some time, for those who write its values down, such as exports to other
   * programs; absent: it may change everything.
   */
  changes?(layer: Layer): readonly (keyof LayerState)[];
  /** What users call it, for those who tell why a value was written down. */
  label?(changed: keyof LayerState): string;
}

export interface StateModifierDef extends StateModifierPlace {
  run: StateModifier;
}
