import { App } from "../core/app";
import type { FieldValue, PopupMenuItem, SchemaItem } from "../core/defs";

export type ToastKind = "ok" | "warn" | "error";
/** A button on a message. */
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
  /** Answering exactly false keeps the dialog open. */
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
  /** Reads the value again and shows it. */
  refresh(): void;
  input?: HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;
}

export type FieldMaker = (def: SchemaItem) => Field;

export interface SchemaAccessor {
  get(key: string): FieldValue;
  set(key: string, value: FieldValue): void;
}

/** Remembered fold states by section key; true = folded. */
export interface CollapseStore {
  get(key: string, def?: boolean): boolean;
  set(key: string, folded: boolean): void;
  reset(): void;
  all(): Record<string, boolean>;
  /**
   * Makes `head` a fold toggle for `body`. With `only` just the clicks inside a matching element count.
   * The returned function shows a state without storing it.
   */
  bind(
    key: string,
    head: HTMLElement,
    body: HTMLElement,
    def?: boolean,
    options?: { only?: string },
  ): (folded: boolean) => void;
}

/** What this folder brings. */
export interface ToolkitApi {
  /** A message that stays for a moment; longer when it offers something to do about it. */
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

/** The whole namespace. The shell adds docks, menubar and dialogs of its own by declaration merging. */
export interface UIApi extends ToolkitApi {}

declare module "../core/app" {
  interface Namespaces {
    UI: UIApi;
    /**
     * The markup of an icon, for `h("button", { html: App.icon("plus", 14) })`; beside a text use `iconEl`
     * of `ui/icons`. An unknown name gives a circle, no name the empty text, ready-made markup itself.
     */
    icon(name: string | null | undefined, size?: number): string;
    /** Adds or replaces an icon: shapes on a 24 × 24 grid, stroked by the frame around them. */
    registerIcon(name: string, inner: string): void;
    icons: Record<string, string>;
  }
}

/** Toasts, dialogs, menus and fields; implemented by the files of `ui/`. */
export const UI = {} as UIApi;
App.UI = UI;
