import type { PopupMenuItem } from "../core/defs";
import type { DialogHandle } from "../ui/api";
import "./docks/api";
import "./export/api";
import "./files/api";
import "./keyboard/api";

declare module "../ui/api" {
  interface UIApi {
    /** Builds menubar, toolbar and docks. */
    build(): void;
    compDialog(): void;
  }
}

/** The context menu of layers. */
export interface LayerMenuApi {
  build(): PopupMenuItem[];
}

/** Durations that follow the content. */
export interface AutoFitApi {
  /** Fits every composition that asks for it. `inTx`: inside an edit, which reports the change itself. */
  apply(options?: { inTx?: boolean }): boolean;
}

/** The contact for help and the installation guide. */
export interface SupportApi {
  /** A button that opens the chat with support; `icon: false` leaves out the sign before its text. */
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
