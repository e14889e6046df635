import { App } from "../../core/app";
import type { Box } from "../../core/box";
import type { PressOwner, ToolDef, ToolEvent } from "../../core/defs";
import type { Point } from "../../core/geometry";
import { OrderedList } from "../../core/ordered";
import type { ViewerApi } from "../../core/ports";
import type { Composition, Matrix } from "../../core/records";

/**
 * A panel that floats over the viewer's picture: the edge of the viewer to which it is attached, and its box in CSS
 * pixels from the viewer's top-left corner.
 */
export interface Floating {
  edge: "top" | "left" | "right";
  box: Box;
}

export type InputKind = "down" | "move" | "up" | "cancel";

declare module "../../core/ports" {
  interface ViewerApi {
    /** Zoom: CSS pixels on the screen per pixel of the composition. */
    zoom: number;
    /** Position of the composition's top-left corner in the viewer, in CSS pixels. */
    panX: number;
    panY: number;
    /** Rotation of the view around the composition's top-left corner, in degrees. */
    rot: number;
    /**
     * Whether the picture is fitted into the viewer again whenever the size of the viewer or the composition changes.
     */
    fitMode: boolean;
    showGrid: boolean;
    /** Position of the pointer in the viewer, in CSS pixels; null while the pointer is elsewhere. */
    pointer: Point | null;
    /**
     * Position of the pointer in pixels of the edited composition; null while the pointer is elsewhere. Also changes
     * when the picture is moved or zoomed below a resting pointer.
     */
    readonly mouse: Point | null;
    stageW: number;
    stageH: number;
    /** Zoom and position of the view for each composition, by composition id. `curComp` is the id of the shown one. */
    views: Map<string, SavedView>;
    curComp: string | null;
    /** Receives all pointer events of the viewer first. The viewer ignores an event if this function returns true. */
    inputHook: ((kind: InputKind, event: PointerEvent) => boolean) | null;
    /** Modifier keys that the touch interface holds down. */
    mods: { shift: boolean; alt: boolean; ctrl: boolean } | null;
    /**
     * Returns the panels that float over the viewer. When the picture is fitted into the viewer, it is placed beside
     * these panels.
     */
    floating: (() => Floating[]) | null;
    /** Whether the key for temporary panning is held. */
    tempPan: boolean;
    stage?: HTMLElement;
    wrap?: HTMLElement;
    /** Canvas above the picture, for guides and handles. `octx` is its drawing context. */
    overlay?: HTMLCanvasElement;
    octx?: CanvasRenderingContext2D;
    zoomLabel?: HTMLElement;

    /** Returns the composition that the viewer shows. While a nested composition is edited, this is the outer one. */
    dispComp(): Composition;
    saveView(): void;
    /**
     * Called when the viewer shows another composition. Restores the zoom and position that were saved for it. Returns
     * false if the viewer was already showing this composition.
     */
    switchComp(): boolean;
    /** Converts pixels of the edited composition to CSS pixels in the viewer; `screenToComp` does the reverse. */
    compToScreen(x: number, y: number): Point;
    screenToComp(sx: number, sy: number): Point;
    /** Returns the transform from pixels of the edited composition to CSS pixels in the viewer. */
    viewMatrix(): Matrix;
    /** Returns how many CSS pixels one pixel of the edited composition takes on the screen. */
    effZoom(): number;
    /**
     * `_c2s` converts pixels of the composition that the viewer shows to CSS pixels in the viewer ("composition to
     * screen"), and `_s2c` does the reverse. While the user edits a nested composition, the viewer shows the outer one.
     * `compToScreen` then converts pixels of the nested composition instead.
     */
    _c2s(x: number, y: number): Point;
    _s2c(sx: number, sy: number): Point;
    /** Zooms and rotates the view, and moves the point (`px`, `py`) of the picture to (`sx`, `sy`) in the viewer. */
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
    /** Cancels the current drag. Its owner undoes what the drag has changed. */
    _cancel(): void;
    /** Ends the current drag but keeps its changes, for example when the system cancels the pointer. */
    _interrupt(): void;
    /** Whether a running drag may change the composition. Moving the view doesn't count. */
    toolActive(): boolean;
    /** Moves the view with the pointer until it is released. */
    grabView(press: ToolEvent): PressOwner;
  }
}

/**
 * Draws guides and handles over the viewer's picture. Coordinates are CSS pixels from the viewer's top-left corner.
 */
export interface OverlayPainter {
  id: string;
  order: number;
  draw(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void;
}

export const overlayPainters = new OrderedList<OverlayPainter>("Overlay");

/** Returns the cursor of the current tool. */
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

/** Members that `Viewer` has before the other files of this folder add their functions. */
export type ViewerStart = keyof typeof start;

/** The view of the displayed composition. The other files of this folder add its functions. */
export const Viewer = { ...start } as Partial<ViewerApi> as ViewerApi;
App.Viewer = Viewer;
