import { App } from "../../core/app";
import type { KeySpec } from "../../core/defs";
import { type Ordered, OrderedList } from "../../core/ordered";

/** The user's keys by command id. An empty list means that the command has no key. */
export type KeyOverrides = Map<string, string[]>;

/** What the storage and an exported keymap hold of the user's keys. */
export interface KeymapFile {
  format: string;
  version: number;
  overrides: Record<string, string[]>;
}

export interface KeymapItem {
  id: string;
  label: string;
  keys: string[];
  defaults: string[];
  custom: boolean;
}

/** The key that is held down for a command with `hold`. */
export interface HeldKey {
  id: string;
  /** The key's value in lower case and its place on the keyboard: the release may bring only one of them. */
  key: string;
  code: string;
  t0: number;
  moved: boolean;
  x0: number;
  y0: number;
}

export interface EscapeHandler extends Ordered {
  run(): boolean;
}

/**
 * The one keymap. A combination ("combo") names a key press: present modifiers in the order Ctrl, Alt, Shift,
 * then the key, as in "Ctrl+Shift+Z", "Space" or "[". Specs are written freely and brought to that form.
 */
export interface KeyboardApi {
  overrides: KeyOverrides;
  /** Combo to command. */
  map: Map<string, string>;
  /** Combo to the commands that share it by their `when`, in the order in which they are asked. */
  alts: Map<string, string[]>;
  held: HeldKey | null;
  /** The Alt key is down. The overlay of the picture is redrawn when that changes: tools show what Alt does. */
  altDown: boolean;
  /** The last position of the pointer anywhere in the window. */
  mouse: { x: number; y: number };
  escapeHandlers: OrderedList<EscapeHandler>;
  /** Sees every key press first; answering true swallows it. */
  recorder: ((event: KeyboardEvent) => boolean) | null;
  /** What the last upgrade of an old keymap took back. */
  migrationNotes: { id: string; combo: string }[];
  lineNote: string[] | null;
  /** A hold key released within this time (ms) was tapped. */
  TAP_MS: number;
  RESERVED_V18: readonly string[];

  norm(spec: string): string;
  combo(event: KeyboardEvent): string;
  /** The command that the map names for the combo; of a shared combo only that one. */
  owner(spec: string): string | undefined;

  defaults(id: string): string[];
  /** The keys in force. */
  get(id: string): string[];
  isCustom(id: string): boolean;
  /** The first key in force, or the empty text. */
  label(id: string): string;
  labelAll(id: string): string;
  list(): { id: string; category: string; label: string; shortcut: string }[];
  groups(): { category: string; items: KeymapItem[] }[];
  /** The hold key of that command is down. */
  holding(id: string): boolean;

  set(id: string, specs: KeySpec): void;
  /** Puts a combo at a position of the command's keys; −1 appends. */
  bind(
    id: string,
    spec: string,
    slot: number,
    options?: { swap?: boolean; take?: boolean },
  ): { ok: true } | { conflict: string };
  unbind(id: string, slot: number): void;
  reset(id: string): void;
  resetAll(): void;
  changed(): void;
  save(): void;
  load(): void;
  migrate(): void;
  migrate3(): void;
  exportJSON(): KeymapFile;
  /** Replaces all of the user's keys; throws when that is no keymap. */
  importJSON(json: unknown): void;

  rebuild(): void;
  /** The command that a press of that combo runs now. */
  resolve(combo: string): string | undefined;
  /**
   * Asks the handlers on Esc by ascending `order`; the first that answers true consumes the key.
   * Handlers without a place are asked in the order in which they came. Returns the removal.
   */
  onEscape(fn: () => boolean, place?: Ordered): () => void;
  runEscape(): boolean;
  init(): void;
  onKey(event: KeyboardEvent): void;
  onKeyUp(event: KeyboardEvent): void;
  endHold(extra?: { cancel?: boolean }): void;
  isTyping(element: EventTarget | null): boolean;
  unfocus(element: EventTarget | null): void;
}

/** The dialog in which the user sees and changes the keys. */
export interface ShortcutsApi {
  open(): void;
}

/** Who may take Escape before the selection goes: the first that answers true. */
export const escapeHandlers = new OrderedList<EscapeHandler>("Esc");

declare module "../../core/app" {
  interface Namespaces {
    Keyboard: KeyboardApi;
    Shortcuts: ShortcutsApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "keymap:changed": undefined;
  }
}

/** The keymap; filled by the files of this folder. */
export const Keyboard = {} as KeyboardApi;
App.Keyboard = Keyboard;
