import { App } from "../../core/app";
import type { Layer } from "../../core/records";

/** What a pick whip chooses, when it is not a parent. */
export interface WhipConfig {
  /** Whether the row under the pointer is shown as a valid target. */
  can?(dragged: Layer, candidate: Layer): boolean;
  /** `distance` in pixels from the press to the release: a short one is a click. */
  done?(target: Layer | null, release: PointerEvent, distance: number): void;
}

/** Layers that follow the transform of another one. */
export interface ParentingApi {
  /** A list to choose the layer's parent from. */
  select(layer: Layer): HTMLElement;
  /** Draws a line from the button to the pointer and links the layer with the row where it is let go. */
  whip(press: PointerEvent, dragged: Layer, button: HTMLElement, config?: WhipConfig): void;
  /** One undo step; true when the link changed. Without compensation the child jumps to its own values. */
  set(childId: string, parentId: string | null, compensate?: boolean): boolean;
  /** One undo step for all. */
  setMany(
    ids: readonly string[],
    parentId: string | null,
    compensate?: boolean,
  ): { done: number; skipped: number };
  /** For the whole selection when the layer belongs to it. */
  forLayer(layer: Layer, parentId: string | null, compensate?: boolean): void;
  /** The pick whip and the list of a row head. */
  cell(layer: Layer): HTMLElement;
}

declare module "../../core/app" {
  interface Namespaces {
    Parenting?: ParentingApi;
  }
}

/** Layers that follow the transform of another one. */
export const Parenting = {} as ParentingApi;
App.Parenting = Parenting;
