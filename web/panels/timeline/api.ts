import { App } from "../../core/app";
import type { PanelInstance } from "../../core/defs";
import type { EventName, Payload } from "../../core/events";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Keyframe, Layer } from "../../core/records";
import type { TimeMode } from "../../core/util/time";
import type { Row } from "../../model/tracks/api";
import type { DragFollower } from "../../ui/drag";
import type { DropItem, DropShape } from "../api";

/** 0 off, 1 edges snap, 2 magnetic: edges snap, and the gaps left by cuts and deletes close. */
export type SnapState = 0 | 1 | 2;

/** The snapping state that all timelines share. */
export interface SnapApi {
  NAMES: readonly string[];
  state(): SnapState;
  set(value: boolean | number): void;
  cycle(): SnapState;
  magnetic(): boolean;
}

export interface TimelineSyncApi {
  /** The time in `to` that belongs to a time in `from`; null when no nested layers link the two. */
  mapTime(from: string, to: string, t: number): number | null;
  /** Brings the composition of an open timeline into the editor; false when none shows it. */
  focus(compId: string): boolean;
  instances(): TimelineInstance[];
}

/** Draws the open timelines with the next frame, also those of other compositions. */
export function scheduleTimelines(): void {
  for (const { api } of App.TimelineSync.instances()) api.schedule();
}

export interface SnapTarget {
  t: number;
  k: "playhead" | "comp" | "clip" | "key";
}

/** Where dropped media would go. */
export interface MediaDropTarget {
  t: number;
  snap: number | null;
  kind: "join" | "new";
  row?: string;
  above?: string;
  /** Client y of the insertion line. */
  y?: number;
}

/** What the ruler showed when it was last drawn. Ticks and steps are in frames. */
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

/** What the layout keeps for a timeline's tab, filled by the timeline. */
export interface TimelineInstance extends PanelInstance {
  /** Null: the timeline follows the open composition. */
  compId: string | null;
  alive: boolean;
  api: TimelineApi;
  /** A render was asked for while the tab was hidden. */
  stale: boolean;
  /** Until then (`performance.now()`) renders wait, so that a pressed row stays under the pointer. */
  skipUntil: number;
  mediaDropTarget?(pointer: { clientX: number; clientY: number }, item: DropShape | null): MediaDropTarget;
  placeMedia?(items: readonly DropItem[], target: MediaDropTarget): Layer[];
}

/** What other modules may do with one timeline. */
export interface TimelineApi {
  readonly compId: string | null;
  readonly inst: TimelineInstance;
  readonly playheadEl: HTMLElement;
  /** A marquee over keyframes runs. */
  marquee: boolean;
  rulerInfo(): RulerInfo | null;
  /** Zooms; the time at the client x stays in place. */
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
  /** The clip that a row's switches act on. */
  activeClip(row: Row): Layer;
  /** The layer rows of the composition being edited, top to bottom. */
  rowEls(): HTMLElement[];
  /** x inside the scrolled content, on a frame and on a device pixel. */
  timeToX(t: number): number;
  timeToClientX(t: number): number;
  /** Not snapped to a frame. */
  xToTime(clientX: number): number;
  headW(): number;
  frameSnap(t: number): number;
  /** Renders with the next animation frame. */
  schedule(): void;
  render(): void;
}

export type SelectHow = "plain" | "toggle" | "range" | "addRange";

/** A timeline as its own parts see it: elements, scale and what a gesture shows for the moment. */
export interface TimelineView {
  readonly inst: TimelineInstance;
  readonly api: TimelineApi;
  /** The panel's body. */
  readonly body: HTMLElement;
  /** Scrolls in both directions and holds `inner`, in which guides are placed absolutely. */
  readonly scroll: HTMLElement;
  readonly inner: HTMLElement;
  readonly corner: HTMLElement;
  readonly ruler: HTMLElement;
  /** Holds the layer rows and the lanes below them, each a `.tl-row`. */
  readonly rows: HTMLElement;
  pps: number;
  /** Clips that a drag shows on their way to another row: moved down by `dy` pixels. */
  dragUI: { ids: readonly string[]; dy: number };
  /** The pointer holds the playhead: the view stays still under it, also beyond its edges. */
  scrubs: boolean;
  /** From where a range of clips is selected. */
  anchor: string | null;
  /** Rises with each render. */
  renders: number;
  /** Listens for as long as the timeline is open. */
  on<E extends EventName>(event: E, fn: (payload: Payload<E>) => void): void;
  /** Runs with the timeline's composition open, without events; null when that composition is gone. */
  inComp<T>(work: () => T): T | null;
  /** Selects a clip as a press on it does. */
  select(layerId: string, how: SelectHow): void;
  /**
   * The stretch of the tracks, in pixels from their left end, that is in or near the visible part. Only there
   * content is made. It moves on in steps, so that a little scrolling changes nothing.
   */
  readonly span: { from: number; to: number };
  /** Whether something on the tracks lies there, in part at least. */
  near(left: number, width?: number): boolean;
}

/** Something that belongs to every timeline: guides, drop targets, listeners on its elements. */
export interface TimelinePart extends Ordered {
  /** Called when a timeline is created; the answer is called when it closes. */
  attach(tl: TimelineView): (() => void) | void;
}
export const timelineParts = new OrderedList<TimelinePart>("Timeline");

/**
 * Who sees a press in a timeline before the elements under the pointer do. Answering a follower takes the press and
 * owns the drag to its end; true takes it as well, with nothing to follow.
 */
export interface PressStep extends Ordered {
  press(tl: TimelineView, event: PointerEvent): DragFollower | boolean;
}
export const pressSteps = new OrderedList<PressStep>("Timeline");

/** Opens the menu of what was hit by a right press on the rows; true when there was such a thing. */
export interface RowMenu extends Ordered {
  open(tl: TimelineView, event: MouseEvent): boolean;
}
export const rowMenus = new OrderedList<RowMenu>("Timeline");

/** A layer row on screen. `row` and `clip` follow each render: read them when something happens, don't keep them. */
export interface RowView {
  readonly tl: TimelineView;
  readonly el: HTMLElement;
  row: Row;
  /** The clip that the head's cells show and change. */
  clip: Layer;
}

/** A cell of the row heads. */
export interface HeadCell extends Ordered {
  /** What the cell shows, as a text: while it stays the same, so does the element. Without it: new at each render. */
  shows?(view: RowView): string;
  build(view: RowView): HTMLElement | null;
}
export const headCells = new OrderedList<HeadCell>("Timeline");

/**
 * One line below a layer row. Its element is made at once; its content only near the visible part,
 * so that a render costs what is on screen.
 */
export interface Lane {
  /** Unlike that of every other lane of the row. */
  key: string;
  /** The element with the classes and data attributes by which others find it; the height comes from its class. */
  make(): HTMLElement;
  /** What the content shows, as a text: while it stays the same, the content does. Without it: filled at each render. */
  shows?(): string;
  /** Brings the element in line with the document; called again on the same element. */
  fill(el: HTMLElement): void;
}

export interface LaneContext {
  tl: TimelineView;
  row: Row;
  /** In pixels. */
  trackWidth: number;
  pps: number;
  /** Pixels by which the tracks of an unfolded composition start later. */
  shift: number;
}

/** Lanes of a whole row, right below it. */
export interface RowLanes extends Ordered {
  lanes(context: LaneContext): Lane[];
}
export const rowLanes = new OrderedList<RowLanes>("Timeline");

/** Which of several clips of a row a lane belongs to. */
export interface ClipHint {
  /** Every clip of the row has the first one's name. */
  same: boolean;
  /** Place in the row, from 1. */
  idx: number;
  /** More than one clip of the row is expanded. */
  many: boolean;
}

export interface ClipLaneContext extends LaneContext {
  layer: Layer;
  /** Null in a row with one clip. */
  hint: ClipHint | null;
}

/** Lanes of an expanded clip. */
export interface ClipLanes extends Ordered {
  lanes(context: ClipLaneContext): Lane[];
}
export const clipLanes = new OrderedList<ClipLanes>("Timeline");

/** Keeps keyframes out of the lanes, such as those of a motion that is shown as one bar. */
export interface KeyFilter extends Ordered {
  hides(key: Keyframe, layer: Layer): boolean;
}

export const keyFilters = new OrderedList<KeyFilter>("Timeline");

/** The stretch of a clip bar, in pixels from its left end, that is in or near the visible part. */
export interface BarPart {
  from: number;
  to: number;
  /** The height of the bar. */
  height: number;
}

/** Adds to a clip bar, whose label and tooltip exist already. */
export interface BarDecorator extends Ordered {
  /** As for cells. */
  shows?(layer: Layer, part: BarPart): string;
  decorate(bar: HTMLElement, layer: Layer, pps: number, part: BarPart): void;
}
export const barDecorators = new OrderedList<BarDecorator>("Timeline");

export type DragMode = "move" | "trimIn" | "trimOut" | "fadeIn" | "fadeOut";

/** What a press on rows and ruler starts; filled by the gestures. */
export interface GesturesApi {
  snapTargets(tl: TimelineView, excludedIds: readonly string[]): SnapTarget[];
  /** When the pointer does not move, `isolateId` alone stays selected, and `click` is called. */
  startBarDrag(
    tl: TimelineView,
    press: PointerEvent,
    layerId: string,
    mode: DragMode,
    isolateId: string | null,
    click?: () => void,
  ): void;
  /** On the empty part of a layer row's track. */
  startMarquee(tl: TimelineView, press: PointerEvent): void;
  /** A press on the ruler. */
  startScrub(tl: TimelineView, press: PointerEvent): void;
}
export const Gestures: Partial<GesturesApi> = {};

/** Selecting keyframes with a rectangle. */
export interface KeySelApi {
  /**
   * Selects the keyframes of the scope's lanes in a rectangle of client pixels; null when there are
   * none. `add` adds them to `base`, the keys selected before. Without a scope: the edited composition's lanes.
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

/** Deleting the space between clips. */
export interface TimelineGapsApi {
  /** True when there was a gap, whose menu is open now. */
  menu(rowId: string, t: number, x: number, y: number): boolean;
}

declare module "../../core/app" {
  interface Namespaces {
    Snap: SnapApi;
    TimelineSync: TimelineSyncApi;
    /** The timeline of the composition being edited. */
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
