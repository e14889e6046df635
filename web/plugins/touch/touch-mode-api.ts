import { App } from "../../core/app";
import type { TouchApi } from "../../ui/touch";

export type ModKey = "shift" | "ctrl" | "alt";
/**
 * State of each on-screen modifier key: 0 is off, 1 applies to the next press, 2 stays on until the user switches the
 * key off.
 */
export type VirtualMods = Record<ModKey, number>;

declare module "../../ui/touch" {
  interface TouchApi {
    /**
     * Whether a pen has touched the picture since the page was opened. From then on, fingers pan the view instead of
     * using the tool.
     */
    penSeen: boolean;
    /** When the pen last left the picture, as a value of `performance.now()`. */
    lastPenUp: number;
    /**
     * Whether multiple selection is on: each press on a keyframe, clip or row then adds it to the selection or
     * removes it.
     */
    multi: boolean;
    /** Whether the present touch has opened the picture's context menu. */
    _lpFired?: boolean;

    /** Returns the label for the current function of a single finger on the picture. */
    fingerText(): string;
    /** Whether this device has a touch screen as its main input. */
    detect(): boolean;
    shouldBeOn(): boolean;
    /** Stores whether touch mode is on, off or automatic, and applies the choice. */
    set(mode: TouchApi["st"]["mode"]): void;
    apply(on: boolean): void;
    /** Passes the user's pen settings to the brushes. */
    applyPen(): void;
    /**
     * Switches an on-screen modifier key, such as Shift. `state`: 0 is off, 1 applies to the next press, 2 stays on.
     */
    setMod(key: ModKey, state: number): void;
    /** Whether the on-screen modifier key is on. */
    modActive(key: ModKey): boolean;
    /** Updates the buttons of the touch bar. */
    renderBar(): void;
    /** Limits the touch bar's width, so that the bar isn't wider than the picture. */
    fitBar(): void;
    setBarCollapsed(collapsed: boolean): void;

    openDrawer(panelId: string): void;
    closeDrawer(): void;
    /** Id of the panel group whose drawer is open. */
    drawerOpen(): string | null;
    /** Whether two fingers are zooming the timeline. */
    tlPinching(): boolean;
  }
}

declare module "../../core/events" {
  interface Events {
    "touchmods:changed": VirtualMods;
    "touch:multi": { on: boolean };
    "ipad:bar": { collapsed: boolean } | { rail: boolean };
    "ipad:drawer": { open: string | null };
    "ipad:tlpinch": Record<string, never>;
    "ipad:gesture": { kind: "undo" | "redo" | "tlzoom" };
  }
}

/** The API of touch mode, in which fingers and pen replace mouse and keyboard. */
export const Touch = { on: false } as TouchApi;
App.Touch = Touch;
