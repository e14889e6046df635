import { App } from "../core/app";
import type { PopupMenuItem, SchemaItem } from "../core/defs";

export type ToastKind = "ok" | "warn" | "error";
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

/** How a number field came to a value. */
export interface FieldInfo {
  typed?: boolean;
  scrub?: boolean;
  /** The first change of a drag. */
  first?: boolean;
  /** The value when the drag began. */
  v0?: number;
}

export interface Field {
  el: HTMLElement;
  /** Reads the value again and shows it. */
  refresh(): void;
  input?: HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;
}

/** A row of a form with its getter and setter. */
// biome-ignore lint/suspicious/noExplicitAny: a form holds values of every field type
export type FieldValue = any;

export interface FieldDef extends Omit<SchemaItem, "type"> {
  type?: string;
  min?: number;
  max?: number;
  step?: number;
  decimals?: number;
  suffix?: string;
  options?: readonly (string | number | readonly [string | number, string])[];
  placeholder?: string;
  rows?: number;
  inline?: boolean;
  when?(): boolean;
  get?(): FieldValue;
  set?(value: FieldValue, info?: FieldInfo): void;
  run?(): void;
}

export type FieldMaker = (def: FieldDef) => Field;

export interface SchemaAccessor {
  get(key: string): FieldValue;
  set(key: string, value: FieldValue): void;
}

export interface CollapseStore {
  get(key: string, def?: boolean): boolean;
  set(key: string, folded: boolean): void;
  reset(): void;
  all(): Record<string, boolean>;
  bind(
    key: string,
    head: HTMLElement,
    body: HTMLElement,
    def?: boolean,
    options?: Record<string, unknown>,
  ): (folded: boolean) => void;
}

/** The toolkit. The shell adds docks, menubar and dialogs of its own by declaration merging. */
export interface UIApi {
  toast(message: string, kind?: ToastKind): void;
  dialog(options: DialogOptions): DialogHandle;
  confirm(message: string, okLabel?: string): Promise<boolean>;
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
  buildSchema(container: HTMLElement, schema: readonly FieldDef[], accessor: SchemaAccessor): Field[];
  collapse: CollapseStore;
}

declare module "../core/app" {
  interface Namespaces {
    UI: UIApi;
    /** The icon of that name as an inline picture; an unknown name gives a circle. */
    icon(name: string, size?: number): SVGElement;
  }
}

/** Toasts, dialogs, menus and fields; implemented by the files of `ui/`. */
export const UI = {} as UIApi;
App.UI = UI;
