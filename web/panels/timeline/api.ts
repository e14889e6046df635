import { App } from "../../core/app";
import type { PanelInstance } from "../../core/defs";
import type { EventName, Payload } from "../../core/events";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Keyframe, Layer } from "../../core/records";
import type { TimeMode } from "../../core/util/time";
import type { Row } from "../../model/tracks/api";
import type { DragFollower } from "../../ui/drag";
import type { DropItem, DropShape } from "../api";

/** Snapping mode: 0 off, 1 clip edges snap, 2 magnetic (clip edges snap, and gaps left by cuts and deletes close). */
export type SnapState = 0 | 1 | 2;

/** Reads and changes the snapping mode of all timelines. */
export interface SnapApi {
  /** Names of the snapping modes as the user sees them, in the order of their numbers (`SnapState`). */
  NAMES: readonly string[];
  state(): SnapState;
  set(value: boolean | number): void;
  /** Selects the next mode, and returns it. */
  cycle(): SnapState;
  /** Whether the magnetic mode is selected, which also closes the gaps that cuts and deletes leave. */
  magnetic(): boolean;
}

export interface TimelineSyncApi {
  /** Converts a time of the composition `from` to a time of `to`. Returns null if no nested layers connect them. */
  mapTime(from: string, to: string, t: number): number | null;
  /** Makes the composition of an open timeline the edited one. Returns false if no timeline shows it. */
  focus(compId: string): boolean;
  instances(): TimelineInstance[];
}

/** Redraws all open timelines with the next frame. */
export function scheduleTimelines(): void {
  for (const { api } of App.TimelineSync.instances()) api.schedule();
}

export interface SnapTarget {
  t: number;
  k: "playhead" | "comp" | "clip" | "key";
}

/** Place in the timeline where dropped media would be inserted. */
export interface MediaDropTarget {
  t: number;
  /** Time to which the start or end of the media snaps, in seconds; null if they don't snap. */
  snap: number | null;
  /**
   * "join": the media are added to the row `row`. "new": they get a new row above the row `above`, or below all rows
   * if `above` is "__bottom".
   */
  kind: "join" | "new";
  row?: string;
  above?: string;
  /** Client y of the line that marks the insertion between two rows. */
  y?: number;
}

/**
 * Values with which the ruler was last drawn. `nom` is the rounded frame rate, `pps` are pixels per second, and `pf`
 * are pixels per frame. `label` and `minor` are the distances between labels and between ticks, in frames.
 */
export interface RulerInfo {
  fps: number;
  nom: number;
  pps: number;
  pf: number;
  label: number;
  minor: number;
  mode: TimeMode;
  ticks: number[];
  labels: { f: number; text: string; x: number }[];
}

/** State of a timeline tab, stored with the panel layout. */
export interface TimelineInstance extends PanelInstance {
  /** Composition that this timeline always shows; null if the timeline follows the open composition. */
  compId: string | null;
  alive: boolean;
  api: TimelineApi;
  /** Whether the timeline must be rendered when its hidden tab is shown again. */
  stale: boolean;
  /** Renders wait until this time (`performance.now()`), so that a pressed row stays under the pointer. */
  skipUntil: number;
  mediaDropTarget?(pointer: { clientX: number; clientY: number }, item: DropShape | null): MediaDropTarget;
  placeMedia?(items: readonly DropItem[], target: MediaDropTarget): Layer[];
}

/** Functions of one timeline for other modules. */
export interface TimelineApi {
  readonly compId: string | null;
  readonly inst: TimelineInstance;
  readonly playheadEl: HTMLElement;
  /** Whether the user is selecting keyframes with a rectangle. */
  marquee: boolean;
  rulerInfo(): RulerInfo | null;
  /** Sets the zoom in pixels per second. The time at client x `anchorX` stays in place. */
  setPps(pixelsPerSecond: number, anchorX?: number | null): void;
  getPps(): number;
  fit(): void;
  fitZoom(): void;
  renameClip(layerId: string): boolean;
  renameRow(rowId: string): boolean;
  openPalette(layerIds: readonly string[], x: number, y: number, rowId?: string | null): void;
  setLabelColor(layerIds: readonly string[], color: string | null): void;
  setSnap(value: boolean | number): void;
  snapEnabled(): boolean;
  snapState(): SnapState;
  snapTargets(excludedIds?: readonly string[]): SnapTarget[];
  /** Returns the clip that the row's header shows and that the switches in the header change. */
  activeClip(row: Row): Layer;
  /** Returns the elements of the layer rows that belong to the edited composition, from top to bottom. */
  rowEls(): HTMLElement[];
  /** Converts a time to an x position in the scrolled content, rounded to a frame and to a device pixel. */
  timeToX(t: number): number;
  timeToClientX(t: number): number;
  /** Converts a client x to a time, without rounding to a frame. */
  xToTime(clientX: number): number;
  headW(): number;
  frameSnap(t: number): number;
  /** Renders with the next animation frame. */
  schedule(): void;
  render(): void;
}

export type SelectHow = "plain" | "toggle" | "range" | "addRange";

/** The parts of a timeline that its own modules work with: elements, scale, and the state of a running gesture. */
export interface TimelineView {
  readonly inst: TimelineInstance;
  readonly api: TimelineApi;
  /** Body of the panel. */
  readonly body: HTMLElement;
  /** The element that scrolls the timeline's content (`inner`). */
  readonly scroll: HTMLElement;
  readonly inner: HTMLElement;
  readonly corner: HTMLElement;
  readonly ruler: HTMLElement;
  /** Contains the layer rows, and the extra rows below them that show, for example, the keyframes of a property. */
  readonly rows: HTMLElement;
  /** Zoom of the timeline, in pixels per second. */
  pps: number;
  /** Clips that the user is dragging to another row. They are shown `dy` pixels lower than their own row. */
  dragUI: { ids: readonly string[]; dy: number };
  /** Id of the clip where a Shift selection starts. */
  anchor: string | null;
  /** Number of times that this timeline was rendered. */
  renders: number;
  /** Functions that are called once, before the next scheduled render. */
  readonly beforeRender: Set<() => void>;
  /** Adds an event listener that is removed when the timeline closes. */
  on<E extends EventName>(event: E, fn: (payload: Payload<E>) => void): void;
  /**
   * Runs `work` with the timeline's composition open, without emitting events. Returns null if the composition no
   * longer exists.
   */
  inComp<T>(work: () => T): T | null;
  /** Selects a clip in the same way as a click on it. */
  select(layerId: string, how: SelectHow): void;
  /**
   * Horizontal range of the tracks in which content is created: the visible part and a little more, in pixels from
   * the left end of the tracks. The range changes in steps, so that a small scroll doesn't redraw anything.
   */
  readonly span: { from: number; to: number };
  /**
   * Whether an element is in or near the visible part of the tracks, so that its content must be created. `left` and
   * `width` are in pixels; `left` is measured from the left end of the tracks.
   */
  near(left: number, width?: number): boolean;
}

/** A feature that every timeline has, such as guides, drop targets or extra event listeners. */
export interface TimelinePart extends Ordered {
  /** Called when a timeline is created. The returned function is called when the timeline closes. */
  attach(tl: TimelineView): (() => void) | void;
}
export const timelineParts = new OrderedList<TimelinePart>("Timeline");

/**
 * Receives a press in a timeline before the elements under the pointer do. Returns false to pass the press on to
 * them, and true to hide it from them. To handle the drag that begins with the press, returns an object with
 * callbacks.
 */
export interface PressStep extends Ordered {
  press(tl: TimelineView, event: PointerEvent): DragFollower | boolean;
}
export const pressSteps = new OrderedList<PressStep>("Timeline");

/**
 * A context menu for one kind of element in the timeline's rows. `open` shows the menu and returns true if the user
 * clicked such an element; otherwise, it returns false.
 */
export interface RowMenu extends Ordered {
  open(tl: TimelineView, event: MouseEvent): boolean;
}
export const rowMenus = new OrderedList<RowMenu>("Timeline");

/** A layer row on screen. `row` and `clip` are replaced with each render, so read them only when needed. */
export interface RowView {
  readonly tl: TimelineView;
  readonly el: HTMLElement;
  row: Row;
  /** The clip whose settings the buttons in the row's header show and change. A row can contain several clips. */
  clip: Layer;
}

/** A cell in the header of each layer row. */
export interface HeadCell extends Ordered {
  /**
   * Returns a text that changes whenever the cell must be rebuilt. Without this function, the cell is rebuilt with
   * each render.
   */
  shows?(view: RowView): string;
  build(view: RowView): HTMLElement | null;
}
export const headCells = new OrderedList<HeadCell>("Timeline");

/**
 * An extra row below a layer's row in the timeline, for example with the keyframes of a property. The element always
 * exists, but its content is created only in or near the visible part of the timeline.
 */
export interface Lane {
  /** Id of this extra row, unique among the extra rows below the same layer row of the timeline. */
  key: string;
  /** Creates the element of this extra timeline row, still empty. The CSS class of the element defines its height. */
  make(): HTMLElement;
  /**
   * Returns a text that changes whenever the content of this extra row must be updated. Without this function, the
   * content is updated each time the timeline is rendered.
   */
  shows?(): string;
  /** Draws the content of this extra timeline row into `el`, the element that `make` has created. */
  fill(el: HTMLElement): void;
}

export interface LaneContext {
  tl: TimelineView;
  row: Row;
  /** Width in pixels of the area beside the row header, in which the clips lie. */
  trackWidth: number;
  /** Zoom of the timeline, in pixels per second. */
  pps: number;
  /**
   * Distance in pixels between time 0 of the timeline and the start of a nested composition whose rows the user has
   * unfolded. 0 for rows of the outer composition.
   */
  shift: number;
}

/** Adds extra rows below a timeline row that concern the row as a whole, such as the waveform of all its clips. */
export interface RowLanes extends Ordered {
  lanes(context: LaneContext): Lane[];
}
export const rowLanes = new OrderedList<RowLanes>("Timeline");

/**
 * If a timeline row contains several clips, tells to which of them an extra row below belongs, for example a row with
 * keyframes.
 */
export interface ClipHint {
  /** Whether all clips of the row have the same name. */
  same: boolean;
  /** Number of the clip among the clips of the timeline row, starting at 1. */
  idx: number;
  /**
   * Whether the user has unfolded several clips of the timeline row, so that each of them has extra rows. If all clips
   * have the same name, the extra rows then show the clip's number (`idx`).
   */
  many: boolean;
}

export interface ClipLaneContext extends LaneContext {
  layer: Layer;
  /** Tells to which clip the extra row belongs; null if the timeline row above it has only one clip. */
  hint: ClipHint | null;
}

/**
 * Adds extra rows below a timeline row for each clip that the user has unfolded, such as rows with the keyframes of
 * its properties.
 */
export interface ClipLanes extends Ordered {
  lanes(context: ClipLaneContext): Lane[];
}
export const clipLanes = new OrderedList<ClipLanes>("Timeline");

/** Hides keyframes in the timeline, for example those of a movement that is shown as a single bar. */
export interface KeyFilter extends Ordered {
  hides(key: Keyframe, layer: Layer): boolean;
}

export const keyFilters = new OrderedList<KeyFilter>("Timeline");

/** Part of a clip bar that is visible or nearly visible, in pixels from the bar's left end. */
export interface BarPart {
  from: number;
  to: number;
  /** Height of the bar in pixels. */
  height: number;
}

/** Adds content to a clip bar. The bar already has its label and tooltip. */
export interface BarDecorator extends Ordered {
  /**
   * Returns a text that changes whenever the bar must be decorated again. Without this function, the bar is decorated
   * with each render.
   */
  shows?(layer: Layer, part: BarPart): string;
  decorate(bar: HTMLElement, layer: Layer, pps: number, part: BarPart): void;
}
export const barDecorators = new OrderedList<BarDecorator>("Timeline");

export type DragMode = "move" | "trimIn" | "trimOut" | "fadeIn" | "fadeOut";

/** Mouse gestures on rows and ruler. The gesture modules fill this object. */
export interface GesturesApi {
  snapTargets(tl: TimelineView, excludedIds: readonly string[]): SnapTarget[];
  /**
   * Starts dragging a clip or its edges. If the pointer doesn't move, only the clip `isolateId` stays selected and
   * `click` is called.
   */
  startBarDrag(
    tl: TimelineView,
    press: PointerEvent,
    layerId: string,
    mode: DragMode,
    isolateId: string | null,
    click?: () => void,
  ): void;
  /** Starts a selection rectangle on the empty part of a track. */
  startMarquee(tl: TimelineView, press: PointerEvent): void;
  /** Starts moving the playhead after a press on the ruler. */
  startScrub(tl: TimelineView, press: PointerEvent): void;
}
export const Gestures: Partial<GesturesApi> = {};

/** Selects keyframes with a rectangle. */
export interface KeySelApi {
  /**
   * Selects the keyframes inside a rectangle of client pixels. Searches only the rows inside the element `scope`, or
   * all rows of the edited composition if `scope` is missing. Returns null if `scope` has no rows with keyframes.
   * With `add`, the keyframes in `base` stay selected.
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

/** The menu with which the user deletes empty space (a gap) between clips. */
export interface TimelineGapsApi {
  /** Opens the menu of the gap at time `t`. Returns false if there is no gap. */
  menu(rowId: string, t: number, x: number, y: number): boolean;
}

declare module "../../core/app" {
  interface Namespaces {
    Snap: SnapApi;
    TimelineSync: TimelineSyncApi;
    /** Timeline of the composition that is being edited. */
    Timeline?: TimelineApi | null;
    TimelineGaps?: TimelineGapsApi;
    KeySel?: KeySelApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "timeline:snap": { on: boolean; state: SnapState };
  }
}
