import { App } from "../core/app";
import type { FieldValue, PopupMenuItem, SchemaItem } from "../core/defs";

export type ToastKind = "ok" | "warn" | "error";
/** A button inside a toast or notice. */
export interface ToastAction {
  label: string;
  run(): void;
}
export type CloseReason = "button" | "escape" | "x" | "overlay";

export interface DialogButton {
  label: string;
  primary?: boolean;
  run?(close: () => void): void;
}

export type DialogContent = Node | string | null | undefined | false | DialogContent[];

export interface DialogOptions {
  title?: string;
  content?: DialogContent;
  buttons?: DialogButton[];
  width?: number;
  onClose?(): void;
  /** Called before the dialog closes; returning `false` keeps it open. */
  canClose?(reason: CloseReason): boolean | undefined;
  modal?: boolean;
}

export interface DialogHandle {
  el: HTMLElement;
  body: HTMLElement;
  close(reason?: CloseReason): void;
}

export interface Field {
  el: HTMLElement;
  /** Reads the current value and shows it in the field. */
  refresh(): void;
  input?: HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;
}

export type FieldMaker = (def: SchemaItem) => Field;

export interface SchemaAccessor {
  get(key: string): FieldValue;
  set(key: string, value: FieldValue): void;
}

/** Remembers which sections are folded, by section key. `true` means folded. */
export interface CollapseStore {
  get(key: string, def?: boolean): boolean;
  set(key: string, folded: boolean): void;
  reset(): void;
  all(): Record<string, boolean>;
  /**
   * Makes a click on a section's title (`head`) fold and unfold the section's content (`body`). The state is stored
   * under `key`; `def` is the state before the first click.
   *
   * `only`: CSS selector. If it is given, the section reacts only to clicks on matching elements.
   *
   * The returned function folds or unfolds the section without storing the new state.
   */
  bind(
    key: string,
    head: HTMLElement,
    body: HTMLElement,
    def?: boolean,
    options?: { only?: string },
  ): (folded: boolean) => void;
}

/** The functions of `UI` for messages, dialogs, menus and form fields. */
export interface ToolkitApi {
  /** Shows a short message that disappears by itself. A message with an action button stays longer. */
  toast(message: string, kind?: ToastKind, action?: ToastAction): void;
  dialog(options: DialogOptions): DialogHandle;
  confirm(message: string, okLabel?: string, title?: string): Promise<boolean>;
  popupMenu(
    items: readonly PopupMenuItem[],
    x: number,
    y: number,
    level?: number,
    options?: { flipLeft?: number },
  ): HTMLElement;
  closeMenus(): void;
  commandItem(id: string, overrides?: Partial<PopupMenuItem>): PopupMenuItem;
  shortcutLabel(spec: string | string[] | null | undefined): string;
  field: Record<
    "number" | "text" | "textarea" | "color" | "select" | "checkbox" | "range" | "button",
    FieldMaker
  >;
  row(label: string, content: DialogContent, extraClass?: string): HTMLElement;
  buildSchema(container: HTMLElement, schema: readonly SchemaItem[], accessor: SchemaAccessor): Field[];
  collapse: CollapseStore;
}

/**
 * Functions for messages, dialogs, menus and form fields. Other folders add their own functions to this interface by
 * declaration merging.
 */
export interface UIApi extends ToolkitApi {}

declare module "../core/app" {
  interface Namespaces {
    UI: UIApi;
    /**
     * Returns the SVG markup of an icon, for example `h("button", { html: App.icon("plus", 14) })`. If the button
     * also has a text, use `iconEl` of `ui/icons` instead.
     *
     * Returns a circle if no icon has this name, and an empty string if `name` is missing. If `name` already is SVG
     * markup, returns it unchanged.
     */
    icon(name: string | null | undefined, size?: number): string;
    /**
     * Adds or replaces an icon. `inner` holds the SVG shapes on a 24 × 24 grid; stroke and size come from the
     * surrounding `<svg>`.
     */
    registerIcon(name: string, inner: string): void;
    icons: Record<string, string>;
  }
}

/** Toasts, dialogs, menus and form fields. The files of `ui/` fill this object. */
export const UI = {} as UIApi;
App.UI = UI;
