import type { SchemaItem, SectionPort } from "../../core/defs";
import { type Ordered, OrderedList } from "../../core/ordered";
import type { Layer } from "../../core/records";
import type { Field, UIApi } from "../../ui/api";

/** What shows a value of the layer and can read it again. */
export interface Refreshable {
  refresh(): void;
}

export type Control = Field | HTMLElement;

declare module "../../core/defs" {
  interface SectionPort {
    UI: UIApi;
    field: UIApi["field"];
    /** Lets the panel refresh the control whenever the layer or the time changes; answers the control. */
    add<T extends Refreshable>(control: T): T;
    /** The layer on show, looked up anew: undo may have replaced the object. */
    getLayer(): Layer | null;
    /** One undoable edit of the layer on show. Quick successive ones with the same key become one step. */
    edit(label: string, key: string, change: (layer: Layer) => void): void;
    /** An undoable edit after which the layer has other controls: the panel is built anew. */
    restructure(label: string, change: (layer: Layer) => void): void;
    /** A row with stopwatch, label, controls, key button and expression; fields among the controls are added. */
    animRow(
      container: HTMLElement,
      prop: string,
      controls: readonly Control[],
      texts?: AnimRowTexts,
    ): HTMLElement;
    /** A number of this layer alone that can be animated. The label also names its undo step. */
    numberRow(container: HTMLElement, prop: string, label: string, options?: NumOptions): HTMLElement;
    /**
     * A part of the section with a head that stays and a body that folds, which is answered. Folded parts are
     * remembered by their key for all layers. `title` is the tooltip of the fold button.
     */
    card(container: HTMLElement, key: string, title: string, head: readonly HTMLElement[]): HTMLElement;
    /** A number field for a property at the playhead, or for one component of it. */
    numField(prop: string, index: number | null, options?: NumOptions): Field;
  }
}

/** Properties computed by expressions. */
export interface ExprApi {
  has(layer: Layer, prop: string): boolean;
  isOn(layer: Layer, prop: string): boolean;
  /** Why the expression fails; empty while it works. */
  error(layer: Layer, prop: string): string | null | undefined;
  /** Opens or closes the property's editor, which its row then shows or hides. */
  open(layerId: string, prop: string): void;
  isOpen(layerId: string, prop: string): boolean;
  /** The badge beside a property; it calls `open`. */
  button(layerId: string, prop: string): HTMLElement;
  /** The editor that stands under the row while it is open. */
  editor(layerId: string, prop: string): HTMLElement;
}

declare module "../../core/app" {
  interface Namespaces {
    Expr?: ExprApi;
  }
}

/** What a row says instead of the property's own name and the usual tooltips. */
export interface AnimRowTexts {
  label?: string;
  watch?: string;
  key?: string;
}

export type NumOptions = Pick<SchemaItem, "min" | "max" | "step" | "decimals" | "suffix">;

/** Adds rows to the transform section. */
export interface TransformRows extends Ordered {
  build(body: HTMLElement, layer: Layer, port: SectionPort): void;
}
export const transformRows = new OrderedList<TransformRows>("Biến đổi");
