import { App } from "../../core/app";
import type { ToolEvent } from "../../core/defs";
import type { ViewerApi } from "../../core/ports";
import type { BrushKind } from "../../tools/brush/api";

export interface QuickDrawSettings {
  /**
   * Whether a long press with a pen or finger picks the colour under it, and the duration of this press in
   * milliseconds.
   */
  holdPick: boolean;
  holdMs: number;
  /** Whether touch devices show the bar for size and opacity, and whether it is unfolded. */
  sizeBar: boolean;
  sizeBarOpen: boolean;
}

export type PickedBy = "alt" | "hold";

/** Position of a press, in the composition and in the viewer. */
export type PressPoint = Pick<ToolEvent, "x" | "y" | "sx" | "sy">;

/** Quick gestures for brush and eraser: picking a colour, and changing size and hardness. */
export interface QuickDrawApi {
  st: QuickDrawSettings;
  save(): void;
  /**
   * Whether the user is dragging to pick a colour, or to change the size and hardness of the brush. Such a drag
   * doesn't paint.
   */
  busy(): boolean;
  mode(): "pick" | "size" | null;
  holdMs(): number;
  /** Returns how many pixels the pointer may move during a long press. */
  holdSlop(event: Pick<ToolEvent, "raw">): number;
  holdEnabled(event: Pick<ToolEvent, "raw">, kind: BrushKind): boolean;
  /** Returns the visible colour at a point of the composition, or null outside its frame. */
  sample(x: number, y: number): string | null;
  /** Starts to pick a colour after a long press. */
  startHoldPick(press: PressPoint, kind: BrushKind): void;
  /**
   * Called when the user presses a brush or eraser. Returns true if this starts a quick gesture instead of a stroke.
   */
  down(event: ToolEvent, kind: BrushKind): boolean;
  move(event: ToolEvent): void;
  up(event?: ToolEvent): void;
  /** Ends the running gesture. If the user was picking a colour, the old colour is restored. */
  cancel(): void;
  drawOverlay(ctx: CanvasRenderingContext2D, viewer: ViewerApi, kind: BrushKind): boolean;
  renderSizeBar(): void;
  /**
   * Sets the alpha lock of the selected drawings and images, which protects transparent pixels from painting. Without
   * `on`, toggles the lock.
   */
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
