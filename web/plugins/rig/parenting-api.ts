import { App } from "../../core/app";
import type { Layer } from "../../core/records";

/**
 * Options for using the pick whip to choose something other than a parent. The pick whip is a button from which the
 * user drags a line to another layer.
 */
export interface WhipConfig {
  /** Whether the row under the pointer is highlighted as a valid target. */
  can?(dragged: Layer, candidate: Layer): boolean;
  /**
   * Called when the user releases the pointer. `distance` is the movement in pixels, so that a click can be
   * recognised.
   */
  done?(target: Layer | null, release: PointerEvent, distance: number): void;
}

/** Lets layers follow the transform of a parent. */
export interface ParentingApi {
  /** Returns a list from which the user chooses the layer's parent. */
  select(layer: Layer): HTMLElement;
  /**
   * Lets the user choose the parent of a layer with a pick whip: the user drags a line from the button to another row
   * of the timeline, and the layer in this row becomes the parent.
   */
  whip(press: PointerEvent, dragged: Layer, button: HTMLElement, config?: WhipConfig): void;
  /**
   * Sets the parent of a layer as one undo step. Returns true if something has changed.
   *
   * With `compensate`, the child stays where it is. Otherwise it moves, because its position, scale and rotation
   * values now refer to the new parent.
   */
  set(childId: string, parentId: string | null, compensate?: boolean): boolean;
  /** Sets the parent of several layers as one undo step. With `compensate`, the layers stay where they are. */
  setMany(
    ids: readonly string[],
    parentId: string | null,
    compensate?: boolean,
  ): { done: number; skipped: number };
  /** Sets the parent of a layer, or of the whole selection if the layer is selected. */
  forLayer(layer: Layer, parentId: string | null, compensate?: boolean): void;
  /**
   * Returns the controls for the head of a timeline row: the button from which the user drags a line to the parent,
   * and the list of possible parents.
   */
  cell(layer: Layer): HTMLElement;
}

declare module "../../core/app" {
  interface Namespaces {
    Parenting?: ParentingApi;
  }
}

/** Lets layers follow the transform of a parent. */
export const Parenting = {} as ParentingApi;
App.Parenting = Parenting;
