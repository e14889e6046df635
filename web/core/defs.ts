import type { Box } from "./box";
import type { AppObject } from "./object";
import type { Ordered } from "./ordered";
import type { ViewerApi } from "./ports";
import type { Composition, Layer, LayerData, LayerSize } from "./records";

/**
 * What a feature passes when it registers a definition, such as a tool, a panel or a command. It may leave out the
 * fields `WithDefault`, because registration fills in their default values.
 */
export type Given<Definition, WithDefault extends keyof Definition> = Omit<Definition, WithDefault> &
  Partial<Pick<Definition, WithDefault>>;

/** One key combination such as "Ctrl+P", or several. */
export type KeySpec = string | string[];

/**
 * How the user changed the value of a number field: typed with the keyboard, or scrubbed by dragging over the number.
 */
export interface FieldInfo {
  typed?: boolean;
  scrub?: boolean;
  /** True for the first change of the value during a drag. */
  first?: boolean;
  /** The value of the field when the drag began. */
  v0?: number;
}

// biome-ignore lint/suspicious/noExplicitAny: a form holds values of every field type
export type FieldValue = any;

type SelectOption = string | number | readonly [value: string | number, label: string];

/** A row of a form that is built from data, for example tool options, fields of a layer type or export options. */
export interface SchemaItem {
  /**
   * Type of the form field: "number", "text" (the default), "textarea", "color", "select", "checkbox", "range" or
   * "button".
   */
  type?: string;
  label?: string;
  /** Tooltip of the form row. */
  description?: string;
  /** The key under which the form's owner reads and writes the value. */
  key?: string;
  default?: unknown;
  min?: number;
  max?: number;
  /** For a number field the change per dragged pixel, for a slider its step. */
  step?: number;
  /** Replaces a typed 0 in fields whose value can't be 0. By default the smallest allowed value. */
  zero?: number;
  /** Digits after the decimal point. By default derived from `step`. */
  decimals?: number;
  suffix?: string;
  options?: readonly SelectOption[];
  /** For long lists: all options, which are only created when the user opens the list. */
  allOptions?(): readonly SelectOption[];
  placeholder?: string;
  /** Number of visible lines of a text area. */
  rows?: number;
  /** Shows a check box without a label in front of it. */
  inline?: boolean;
  /** Returns whether the form shows this row. Called once, when the form is built. */
  when?(): boolean;
  get?(): FieldValue;
  set?(value: FieldValue, info?: FieldInfo): void;
  run?(): void;
}

/** A pointer event in the form that tools receive. */
export interface ToolEvent {
  button: number;
  shift: boolean;
  ctrl: boolean;
  alt: boolean;
  /** Position of the pointer in pixels of the composition that is being edited. */
  x: number;
  y: number;
  /** Position of the pointer in pixels of the viewer. */
  sx: number;
  sy: number;
  pressure: number;
  tiltX: number;
  tiltY: number;
  viewer: ViewerApi;
  raw: PointerEvent | MouseEvent;
}

/**
 * Why a drag ends before the pointer is released. "cancel": the drag wasn't meant, for example because the user
 * pressed Escape or scrolled with the finger; its changes are undone. "interrupt": the drag ends for another reason,
 * such as a change of tool; its changes are kept as an undo step.
 */
export type DragBreak = "cancel" | "interrupt";

/**
 * Receives the pointer events of one press on the viewer's picture, from the press to the release. The last call is
 * either `up` or `end`, never both.
 */
export interface PressOwner {
  /**
   * Set if the drag changes only the view. Playback, saving and other work that waits for edits to end then needn't
   * wait.
   */
  viewOnly?: boolean;
  /** Receives every pointer sample, including those between two frames. */
  move?(event: ToolEvent): void;
  up?(event: ToolEvent): void;
  end?(why: DragBreak): void;
}

/** A feature that may handle a press on the picture before the current tool does. It then receives the whole drag. */
export interface PressDef extends Ordered {
  order: number;
  /**
   * Ids of the tools with which this feature handles presses. If omitted, the feature handles them with every tool.
   */
  tools?: readonly string[];
  /** Returns an object that receives the drag, or nothing to leave the press to others. */
  press(event: ToolEvent): PressOwner | null | undefined;
  /**
   * Called when the pointer moves over the picture without a press. If a press at this point would be handled, sets
   * the cursor and returns true.
   */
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
  /** Place of the tool in the menubar. */
  menu?: MenuPlace;
  onActivate?(): void;
  onDeactivate?(): void;
  onPointerDown?(event: ToolEvent): void;
  onPointerMove?(event: ToolEvent): void;
  onPointerUp?(event: ToolEvent): void;
  /** Called instead of `onPointerUp` when a drag ended without a release. */
  onCancel?(why: DragBreak): void;
  drawOverlay?(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void;
}

export type DockSlot = "left" | "center" | "right" | "right2" | "bottom";

export interface PanelInstance {
  key: string;
}

/** Callbacks by which a panel learns what the layout does with it. */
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
  /**
   * Whether new layers of this type last until the end of the composition. If the end is very near, they get the
   * usual duration.
   */
  lastsToEnd?: boolean;
  /**
   * Whether layers of this type that last for the whole composition follow changes of its duration. Such layers never
   * make the composition longer. Meant for types that usually serve as a background.
   */
  followsDuration?: boolean;
  /** Whether a layer of this type hides everything behind its frame, as long as the layer has no effects. */
  isOpaque?: boolean;
  /** Layers of this type that the user adds go below all others and last for the whole composition. */
  background?: boolean;
  originAtCenter?: boolean;
  /**
   * What layers of this type paint: a picture of their own ("picture", the default), only a change of the layers
   * below them ("below"), or nothing.
   */
  paints?: "picture" | "below" | "nothing";
  properties?: SchemaItem[];
  create?(layer: Layer, options: Record<string, unknown>): void;
  init?(layer: Layer): void;
  getSize?(layer: Layer, time: number): LayerSize | null | undefined;
  draw?(ctx: CanvasRenderingContext2D, layer: Layer, time: number, size: LayerSize): void;
  hit?(layer: Layer, time: number, x: number, y: number): boolean;
  /**
   * Whether a click anywhere in the layer's frame hits the layer, also between the letters of a text. For other types
   * only painted pixels count.
   */
  solid?: boolean;
  /**
   * Returns the data to save. Only for types whose content, such as painted pixels, exists only in the runtime
   * objects `layer.rt` and not in `layer.data`.
   */
  serialize?(layer: Layer): LayerData;
  onDuplicate?(source: Layer, copy: Layer): void;
  /**
   * Puts the cursor into the text of the selected layer. Called after the layer's creation and after a double click
   * on it.
   */
  startTyping?(): void;
  whenReady?(layer: Layer): Promise<unknown> | null | void;
  /** Whether the layer's picture was moved to the disk to save memory. `whenReady` brings it back. */
  isStored?(layer: Layer): boolean;
  mediaEl?(layer: Layer): HTMLVideoElement | HTMLAudioElement | null;
  mediaDuration?(layer: Layer): number;
  decorateBar?(bar: HTMLElement, layer: Layer, pixelsPerSecond: number): void;
  drawGuide?(
    ctx: CanvasRenderingContext2D,
    layer: Layer,
    viewer: ViewerApi,
    corners: { x: number; y: number }[],
  ): void;
  /** Draws the composition that the layer shows. Only types that show a composition have this function. */
  renderTo?(layer: Layer, time: number): HTMLCanvasElement | null;
  /**
   * For layers that show one layer of a composition at a time, for example one of several mouth shapes. Returns the
   * layer that is visible now, or null. The start and end times of the returned layer are ignored. Types without this
   * function show all layers of their composition.
   */
  shownInside?(layer: Layer, time: number): Layer | null;
  /**
   * Returns the picture that fills the layer's box, for effects that distort or copy the picture. Returns null while
   * the layer has none.
   */
  picture?(layer: Layer, time: number): CanvasImageSource | null;
  /**
   * Whether the layer paints no pixel twice, so that it can be drawn semi-transparent directly. Overlapping shapes,
   * such as letters and their outlines, must first be drawn opaque and then faded together. Layer types that have the
   * function `picture` don't need this function.
   */
  paintsOnce?(layer: Layer, time: number): boolean;
  /**
   * Returns a box in layer coordinates outside of which nothing is drawn. Null means that nothing is drawn at all,
   * undefined that the box is unknown.
   */
  painted?(layer: Layer, time: number): Box | null | undefined;
  /**
   * Whether the layer's content depends only on its picture and `data`, and changes only when the picture is replaced
   * or "layer:pixels" is emitted.
   */
  isStill?(layer: Layer): boolean;
  /**
   * Returns an object that stands for the layer's present picture. A new picture always has a new object. Only for
   * layer types whose function `picture` is slow or needs much memory; for others, the picture itself serves as this
   * object.
   */
  pictureVersion?(layer: Layer): object | null;
  /**
   * Returns a value that changes whenever other layers change this layer's content, for example when bones bend the
   * drawing. As long as the value stays equal, a cached picture of the layer can be used.
   */
  fromOthers?(layer: Layer, time: number): unknown;
  /**
   * Called in frames that may show a cached picture of the layer, instead of calling `draw`. Layer types use this to
   * keep media in memory while they are visible.
   */
  onShow?(layer: Layer): void;
}

export interface HoldInfo {
  /** Milliseconds since the key was pressed. */
  dur: number;
  /** Whether the pointer was pressed or dragged while the key was held. */
  moved: boolean;
  /** True if the hold ended without a release of the key, for example because another window got the focus. */
  cancel: boolean;
}

export interface HoldDef {
  down?(event: KeyboardEvent): void;
  /**
   * Called when the key is no longer held. There is no `event`, since this also happens without a release of the key,
   * for example when another window gets the focus.
   */
  up?(event: undefined, info: HoldInfo): void;
}

/**
 * The parts of the layers' context menu in their order. The entries of `top` stand in the menu itself. Each of the
 * other parts is a submenu with the title given here.
 */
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

/** A place in the menubar. "line" draws a separator above the entry. */
export type MenuPlace = readonly [menu: string, order: number, line?: "line"];

export interface CommandDef {
  id: string;
  label: string;
  shortcut?: KeySpec;
  category?: string;
  run(args?: unknown): unknown;
  enabled?(): boolean;
  /**
   * Whether `run` tells the user what is missing when the command is disabled, for example that no clip is selected.
   * The command's key then also works while menus show the command as disabled.
   */
  explains?: boolean;
  checked?(): boolean;
  contexts?: string[];
  /**
   * Place of the command in the layers' context menu: the submenu, and the order within it. Commands that have the
   * context "layer" but no `layerMenu` are listed in the last submenu.
   */
  layerMenu?: readonly [part: LayerMenuPart, order: number];
  /**
   * What the command does in the layers' context menu, if it only acts on one layer. Several layers may be selected
   * then, and `layer` is the one on which the user has opened the menu. By default, the menu calls `run`.
   */
  runOn?(layer: Layer): unknown;
  /** The command's place or places in the menubar. */
  menu?: MenuPlace | readonly MenuPlace[];
  toolbar?: "main" | "timeline";
  icon?: string;
  order?: number;
  short?: string;
  title?(): string;
  /**
   * For a command that switches between several states: returns the current state. The toolbar button looks different
   * in each state.
   */
  state?(): number;
  /** If given, the command uses its shortcut only while this returns true. Several commands can then share a key. */
  when?(): boolean;
  /**
   * What the shortcut does, if it isn't the same as in menus. Menus name what the command acts on, but a key such as
   * Ctrl+C acts on whatever the user has picked last.
   */
  byKey?(): void;
  /**
   * If several commands share a key, the one with the highest priority runs, unless its `when` returns false. The
   * next one is then tried.
   */
  priority?: number;
  /** If given, the command acts as long as its key is held down, and not once for each press. */
  hold?: HoldDef;
  /** Id of the command that runs if the key is only tapped and not held. */
  tap?: string;
}

export interface MenuDef {
  id: string;
  label?: string;
  order: number;
}

/** An entry of a popup menu. `enabled` and `checked` are called once, when the menu is built. */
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
  /**
   * Id of the command that this menu entry runs. Only outside plugins need this field. The program's own commands are
   * added to menus by the field `menu` of the command.
   */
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
  /** Writes a file. `path` is relative to the folder and uses "/". Missing subfolders are created. */
  write(path: string, content: Blob): Promise<void>;
}

export interface ExportContext {
  /** The open composition, which is exported. */
  comp: Composition;
  /** Values of the export options by option key. */
  options: Record<string, unknown>;
  onProgress(fraction: number, message?: string): void;
  signal: AbortSignal | null;
  /**
   * The folder into which the exporter writes its files. Missing if the exporter writes only one file, or if the
   * browser can't open folders.
   */
  folder?: ExportFolder | null;
}

/** The result of an export. `blob` is missing if the exporter wrote its files itself or was cancelled. */
export interface ExportResult {
  blob?: Blob | null;
  filename?: string;
  cancelled?: boolean;
  /** Further message for the user, shown after the result of the export. */
  info?: string;
  /**
   * What the exported file lacks, as messages that name the layers and files concerned. They are shown until the user
   * has read them.
   */
  losses?: string[];
  /** Name of the file that the user chose and that was written. */
  savedTo?: string;
  /** Why the chosen file could not be written. The file was downloaded instead. */
  saveError?: string;
}

export interface ExporterDef {
  id: string;
  label: string;
  description?: string;
  options: SchemaItem[];
  order: number;
  /** Whether the user chooses a file or a folder for these options. By default a file. */
  target?(options: Record<string, unknown>): "file" | "folder";
  ext?: string;
  extFor?(options: Record<string, unknown>): string;
  /** Suggested file name without extension. By default the name of the composition. */
  baseName?(): string;
  /** Whether the export starts as soon as the user chooses it in the menu, without a dialog for its options. */
  instant?: boolean;
  /** Asks or warns the user before a file is chosen. Returning false cancels the export. */
  agree?(options: Record<string, unknown>): boolean | Promise<boolean>;
  run(context: ExportContext): ExportResult | Promise<ExportResult>;
}

/** Functions with which a section of the properties panel builds its fields. The panel's own folder declares them. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface SectionPort {}

export interface PropertySectionDef {
  id: string;
  title?: string;
  order: number;
  appliesTo(layer: Layer): boolean;
  /** Whether the section is folded until the user opens it. */
  collapsed?: boolean;
  /** Builds the section's content. If the section is folded, this is called when the user opens it. */
  build(container: HTMLElement, layer: Layer, section: SectionPort): void;
}

export interface FileHandlerDef {
  id: string;
  order?: number;
  accept?: string;
  test(file: File): boolean;
  /**
   * Value of the field `format` in the JSON files that this handler reads. A file with this value is recognised
   * whatever its name is.
   */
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

/**
 * Draws a layer's content and returns true. Any other result leaves the drawing to the next hook or to the layer
 * type.
 */
export type DrawHook = (
  ctx: CanvasRenderingContext2D,
  layer: Layer,
  time: number,
  size: LayerSize,
) => boolean | void;

export interface DrawHookPlace extends Ordered {
  /** Returns false for layers that this draw hook never draws. If omitted, it may draw any layer. */
  needed?(layer: Layer): boolean;
}

export interface DrawHookDef extends DrawHookPlace {
  run: DrawHook;
}

export interface LayerState {
  pos: [number, number];
  scale: [number, number];
  anchor: [number, number];
  /** Rotation of the layer in degrees. */
  rot: number;
  /** Opacity of the layer from 0 to 1, including its fades. */
  opacity: number;
  /**
   * Factor by which fading in or out currently reduces the layer's opacity: 1 without a fade, 0 when faded out
   * completely. `opacity` is already multiplied by this factor. The layer's sound is faded by it too.
   */
  fade: number;
}

/** Modifies `state`, the values with which a layer is drawn at a certain time, such as its position and opacity. */
export type StateModifier = (layer: Layer, time: number, state: LayerState) => void;

export interface StateModifierPlace extends Ordered {
  /**
   * The values of this layer that the modifier can change. Exports to other programs write these values as keyframes.
   * If omitted, the modifier may change all values.
   */
  changes?(layer: Layer): readonly (keyof LayerState)[];
  /**
   * Returns the name of the feature that this modifier belongs to, as shown to the user. Example: an After Effects
   * export names the feature that has changed the rotation. `changed`: the changed value, such as "rot".
   */
  label?(changed: keyof LayerState): string;
}

export interface StateModifierDef extends StateModifierPlace {
  run: StateModifier;
}
