import type { SchemaItem, SectionPort } from "../../core/defs";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Layer } from "../../core/records";
import type { Field, UIApi } from "../../ui/api";

/** A control that shows a value of the layer and can read it again. */
export interface Refreshable {
  refresh(): void;
}

export type Control = Field | HTMLElement;

declare module "../../core/defs" {
  interface SectionPort {
    UI: UIApi;
    field: UIApi["field"];
    /** Refreshes the control whenever the layer or the time changes. Returns the control. */
    add<T extends Refreshable>(control: T): T;
    /** Returns the displayed layer. Call this each time: undo replaces layer objects. */
    getLayer(): Layer | null;
    /**
     * Changes the displayed layer as one undo step. Quick successive edits with the same `key` become a single step.
     */
    edit(label: string, key: string, change: (layer: Layer) => void): void;
    /**
     * Changes the layer as one undo step and rebuilds the panel. Use this if the layer needs other controls after the
     * change.
     */
    restructure(label: string, change: (layer: Layer) => void): void;
    /**
     * Builds a row with stopwatch, label, controls, keyframe button and expression button. Fields among the controls
     * are refreshed automatically.
     */
    animRow(
      container: HTMLElement,
      prop: string,
      controls: readonly Control[],
      texts?: AnimRowTexts,
    ): HTMLElement;
    /**
     * Builds a row with a number field for the property `prop` of the selected layer. The property can have
     * keyframes. `label` names the row and its undo steps.
     */
    numberRow(container: HTMLElement, prop: string, label: string, options?: NumOptions): HTMLElement;
    /**
     * Adds a foldable card with a fixed header, and returns its body. All layers share the folded state, which is
     * stored under `key`. `title` is the tooltip of the fold button.
     */
    card(container: HTMLElement, key: string, title: string, head: readonly HTMLElement[]): HTMLElement;
    /**
     * Creates a number field for a property at the playhead. `index` selects one component of a vector; null for a
     * plain number.
     */
    numField(prop: string, index: number | null, options?: NumOptions): Field;
  }
}

/** Expressions that compute the values of properties. */
export interface ExprApi {
  has(layer: Layer, prop: string): boolean;
  isOn(layer: Layer, prop: string): boolean;
  /**
   * Whether the text of the expression names all its layers clearly. Otherwise, for example if two layers have the same
   * name, the text alone doesn't tell which layers are meant.
   */
  isClear(layer: Layer, prop: string): boolean;
  /** Error message of the expression; empty while the expression works. */
  error(layer: Layer, prop: string): string | null | undefined;
  /** Opens or closes the expression editor of the property. */
  open(layerId: string, prop: string): void;
  isOpen(layerId: string, prop: string): boolean;
  /** Creates the button that opens and closes the expression editor of a property. */
  button(layerId: string, prop: string): HTMLElement;
  /** Creates the expression editor, which is shown below the property's row. */
  editor(layerId: string, prop: string): HTMLElement;
}

declare module "../../core/app" {
  interface Namespaces {
    Expr?: ExprApi;
  }
}

/**
 * Texts for the row of an animated property: the name of the property (`label`), and the tooltips of the stopwatch
 * button (`watch`) and of the keyframe button (`key`). Missing texts get their defaults.
 */
export interface AnimRowTexts {
  label?: string;
  watch?: string;
  key?: string;
}

export type NumOptions = Pick<SchemaItem, "min" | "max" | "step" | "decimals" | "suffix">;

/**
 * Adds rows to the section "Biến đổi" of the properties panel, which contains the position, scale and rotation of the
 * selected layer.
 */
export interface TransformRows extends Ordered {
  build(body: HTMLElement, layer: Layer, port: SectionPort): void;
}
export const transformRows = new OrderedList<TransformRows>("Biến đổi");
