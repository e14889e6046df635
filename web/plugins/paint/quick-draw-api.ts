import { App } from "../../core/app";
import type { ToolEvent } from "../../core/defs";
import type { ViewerApi } from "../../core/ports";
import type { BrushKind } from "../../tools/brush/api";

export interface QuickDrawSettings {
  /** A pen or finger held still picks the colour under it, after so many milliseconds. */
  holdPick: boolean;
  holdMs: number;
  /** The bar for size and opacity on touch devices, and whether it is unfolded. */
  sizeBar: boolean;
  sizeBarOpen: boolean;
}

export type PickedBy = "alt" | "hold";

/** Where a press was, in the composition and on the stage. */
export type PressPoint = Pick<ToolEvent, "x" | "y" | "sx" | "sy">;

/** Quick gestures with the brush and the eraser: pick a colour, change size and hardness. */
export interface QuickDrawApi {
  st: QuickDrawSettings;
  save(): void;
  /** A gesture runs: it gets every sample, and no stroke begins. */
  busy(): boolean;
  mode(): "pick" | "size" | null;
  holdMs(): number;
  /** How far a pointer that is held still may stray. */
  holdSlop(event: Pick<ToolEvent, "raw">): number;
  holdEnabled(event: Pick<ToolEvent, "raw">, kind: BrushKind): boolean;
  /** The colour on show at a point of the composition; null beside the frame. */
  sample(x: number, y: number): string | null;
  startHoldPick(press: PressPoint, kind: BrushKind): void;
  down(event: ToolEvent, kind: BrushKind): boolean;
  move(event: ToolEvent): void;
  up(event?: ToolEvent): void;
  /** Ends a gesture; an unfinished pick gives the old colour back. */
  cancel(): void;
  drawOverlay(ctx: CanvasRenderingContext2D, viewer: ViewerApi, kind: BrushKind): boolean;
  renderSizeBar(): void;
  /** Of the selected drawings and images; without `on` it goes to the other state. */
  toggleAlphaLock(on?: boolean): void;
  flip(axis: "h" | "v"): void;
}

declare module "../../core/app" {
  interface Namespaces {
    QuickDraw?: QuickDrawApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "quickdraw:hold": { color?: string };
    "quickdraw:picked": { color: string; via: PickedBy };
    "alphalock:changed": { on: boolean };
  }
}

export const QuickDraw = {} as QuickDrawApi;
App.QuickDraw = QuickDraw;
