import { App } from "../../core/app";
import type { TouchApi } from "../../ui/touch";

export type ModKey = "shift" | "ctrl" | "alt";
/** 0 off, 1 for the next press, 2 until it is released. */
export type VirtualMods = Record<ModKey, number>;

declare module "../../ui/touch" {
  interface TouchApi {
    /** A pen has come down on the picture since the page was opened: from then on fingers move the view. */
    penSeen: boolean;
    /** When a pen last left the picture, by `performance.now()`. */
    lastPenUp: number;
    /** Each press on keyframes, clips and rows adds or takes away. */
    multi: boolean;
    /** The menu of the picture was opened by the fingers that are down now. */
    _lpFired?: boolean;

    /** What one finger does on the picture, as the user reads it. */
    fingerText(): string;
    /** Whether this is a device for fingers. */
    detect(): boolean;
    shouldBeOn(): boolean;
    /** Stores the user's choice and follows it. */
    set(mode: TouchApi["st"]["mode"]): void;
    apply(on: boolean): void;
    /** Gives the brushes what the user has chosen for the pen. */
    applyPen(): void;
    setMod(key: ModKey, state: number): void;
    modActive(key: ModKey): boolean;
    /** Shows the present states on the bar. */
    renderBar(): void;
    /** Keeps the bar within the picture. */
    fitBar(): void;
    setBarCollapsed(collapsed: boolean): void;

    openDrawer(panelId: string): void;
    closeDrawer(): void;
    /** The group of panels whose drawer is open. */
    drawerOpen(): string | null;
    /** Two fingers zoom the timeline. */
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

/** Fingers and pen in place of mouse and keys. */
export const Touch = { on: false } as TouchApi;
App.Touch = Touch;
