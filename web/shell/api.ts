import type { PopupMenuItem } from "../core/defs";
import type { Layer } from "../core/records";
import type { DialogHandle } from "../ui/api";
import "./docks/api";
import "./export/api";
import "./files/api";
import "./keyboard/api";

declare module "../ui/api" {
  interface UIApi {
    /** Builds the menubar, the toolbar and the dock area. */
    build(): void;
    compDialog(): void;
  }
}

/** The context menu of layers. */
export interface LayerMenuApi {
  /** Returns the entries of the menu. `layer`: the layer on which the user opens it. */
  build(layer?: Layer): PopupMenuItem[];
}

/** Adapts the duration of compositions to their content. */
export interface AutoFitApi {
  /**
   * A composition can have an automatic duration, so that it always ends together with its last clip. Updates the
   * duration of all these compositions, and returns true if any has changed. Set `inTx` if the call is part of an
   * edit, which then reports the change itself.
   */
  apply(options?: { inTx?: boolean }): boolean;
}

/** Contact with support, and the installation guide. */
export interface SupportApi {
  /** Returns a button that opens the chat with support. `icon: false` omits the icon. */
  button(options?: { cls?: string; text?: string; icon?: boolean }): HTMLButtonElement;
  /** Shows the installation guide. */
  guide(): DialogHandle;
}

declare module "../core/app" {
  interface Namespaces {
    LayerMenu?: LayerMenuApi;
    AutoFit?: AutoFitApi;
    Support?: SupportApi;
  }
}

declare module "../core/events" {
  interface Events {
    "layout:changed": undefined;
    "panel:shown": { id: string };
    "viewerlock:changed": { on: boolean };
    "timefmt:changed": string;
  }
}
