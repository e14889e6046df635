import { App } from "../../core/app";
import type { Box } from "../../core/box";
import type { PressOwner, ToolDef, ToolEvent } from "../../core/defs";
import type { Point } from "../../core/geometry";
import { OrderedList } from "../../core/ordered";
import type { ViewerApi } from "../../core/ports";
import type { Composition, Matrix } from "../../core/records";

/** A panel that floats over the stage: the edge at which it stands, and its box in pixels of the stage. */
export interface Floating {
  edge: "top" | "left" | "right";
  box: Box;
}

export type InputKind = "down" | "move" | "up" | "cancel";

declare module "../../core/ports" {
  interface ViewerApi {
    /** Stage pixels for each composition pixel. */
    zoom: number;
    /** Where the composition's top-left corner lies on the stage. */
    panX: number;
    panY: number;
    /** Rotation of the view about that corner, in degrees. */
    rot: number;
    /** The view is fitted again whenever the stage or the composition changes. */
    fitMode: boolean;
    showGrid: boolean;
    /** Where the pointer is on the stage; null while it is elsewhere. */
    pointer: Point | null;
    /** The same in tool coordinates, also after the view or the edited composition has moved beneath it. */
    readonly mouse: Point | null;
    stageW: number;
    stageH: number;
    views: Map<string, SavedView>;
    curComp: string | null;
    /** Asked first for every press, move and release; true means that the event was consumed. */
    inputHook: ((kind: InputKind, event: PointerEvent) => boolean) | null;
    /** Virtual modifier keys. */
    mods: { shift: boolean; alt: boolean; ctrl: boolean } | null;
    /** Returns the panels that float over the stage. A fitted picture stands beside them. */
    floating: (() => Floating[]) | null;
    /** The temporary hand is held. */
    tempPan: boolean;
    stage?: HTMLElement;
    wrap?: HTMLElement;
    overlay?: HTMLCanvasElement;
    octx?: CanvasRenderingContext2D;
    zoomLabel?: HTMLElement;

    dispComp(): Composition;
    saveView(): void;
    /** Restores the view of a newly shown composition; false when it is the one shown already. */
    switchComp(): boolean;
    compToScreen(x: number, y: number): Point;
    screenToComp(sx: number, sy: number): Point;
    /** From tool coordinates to stage pixels. */
    viewMatrix(): Matrix;
    /** How large a pixel of the edited composition is on the stage. */
    effZoom(): number;
    _c2s(x: number, y: number): Point;
    _s2c(sx: number, sy: number): Point;
    setViewAt(zoom: number, rot: number, px: number, py: number, sx: number, sy: number): void;
    setZoom(zoom: number, sx?: number, sy?: number): void;
    fit(): void;
    panBy(dx: number, dy: number): void;
    applyView(): void;
    setCursor(cursor: string): void;

    clientToStage(x: number, y: number): Point;
    _mkEvent(event: PointerEvent | MouseEvent, dx?: number, dy?: number): ToolEvent;
    _down(event: PointerEvent): void;
    _move(event: PointerEvent): void;
    _up(event: PointerEvent): void;
    /** Breaks off the drag under way: its owner takes back what it did. */
    _cancel(): void;
    /** Ends the drag under way and keeps what it has done, for example when the system cancels the pointer. */
    _interrupt(): void;
    /** Somebody holds a press that may change the composition. */
    toolActive(): boolean;
    /** Moves the view with the pointer, from this press on. */
    grabView(press: ToolEvent): PressOwner;
  }
}

/** Draws over the picture, in stage pixels. */
export interface OverlayPainter {
  id: string;
  order: number;
  draw(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void;
}

export const overlayPainters = new OrderedList<OverlayPainter>("Overlay");

/** The cursor that the current tool wants. */
export const toolCursor = (tool: ToolDef | undefined = App.getTool()): string => tool?.cursor ?? "default";

const start = {
  zoom: 1,
  panX: 0,
  panY: 0,
  rot: 0,
  fitMode: true,
  showGrid: false,
  pointer: null,
  stageW: 0,
  stageH: 0,
  views: new Map(),
  curComp: null,
  inputHook: null,
  mods: null,
  floating: null,
  tempPan: false,
} satisfies Partial<ViewerApi>;

/** What is there before the files of this folder have loaded. */
export type ViewerStart = keyof typeof start;

/** The view of the composition on screen; implemented by the files of this folder. */
export const Viewer = { ...start } as Partial<ViewerApi> as ViewerApi;
App.Viewer = Viewer;
