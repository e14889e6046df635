import { App } from "../../core/app";
import type { KeySpec } from "../../core/defs";
import { type Ordered, OrderedList } from "../../core/ordered";

/** The user's own shortcuts by command id. An empty list means that the command has no shortcut. */
export type KeyOverrides = Map<string, string[]>;

/** The format in which the user's shortcuts are stored and exported. */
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

/**
 * The key that the user is holding down for a command that acts only as long as its key is held, such as moving the
 * view with Space.
 */
export interface HeldKey {
  id: string;
  /**
   * `key` is the key's value in lower case, `code` its position on the keyboard. Both are stored, because the key's
   * release may report only one of them.
   */
  key: string;
  code: string;
  /** Time and pointer position when the key was pressed, and whether the pointer was dragged since then. */
  t0: number;
  moved: boolean;
  x0: number;
  y0: number;
}

export interface EscapeHandler extends Ordered {
  run(): boolean;
  /**
   * Whether the user has begun something that a reload of the page would end or discard, such as a path that is being
   * drawn. The page then isn't reloaded by itself.
   */
  isUnderWay?(): boolean;
}

/**
 * The keymap. A key combination ("combo") consists of the pressed modifiers in the order Ctrl, Alt, Shift, followed
 * by the key, for example "Ctrl+Shift+Z", "Space" or "[". Other spellings are normalised.
 */
export interface KeyboardApi {
  overrides: KeyOverrides;
  /** The id of the command for each key combination. */
  map: Map<string, string>;
  /**
   * For key combinations that several commands share: the ids of these commands, in the order in which they are tried.
   * Each command uses the combination only while its `when` returns true.
   */
  alts: Map<string, string[]>;
  held: HeldKey | null;
  /**
   * Whether the Alt key is down. When this changes, the viewer's overlay is redrawn, because tools show what Alt
   * does.
   */
  altDown: boolean;
  /** The last position of the pointer in the window. */
  mouse: { x: number; y: number };
  escapeHandlers: OrderedList<EscapeHandler>;
  /**
   * The function that records a new shortcut. It receives every key press first. If it returns true, nothing else
   * handles the key.
   */
  recorder: ((event: KeyboardEvent) => boolean) | null;
  /**
   * Shortcuts that were removed from the user's keymap, because a new version of the program uses their keys itself.
   */
  migrationNotes: { id: string; combo: string }[];
  /** The user's shortcuts for the former line tool, which now select the brush. Null if there were none. */
  lineNote: string[] | null;
  /**
   * Milliseconds within which a held key must be released to count as tapped. Only matters for commands that act
   * while their key is held.
   */
  TAP_MS: number;
  /**
   * Keys that show properties of layers since version 1.8 of the program. Old shortcuts with these keys are removed.
   */
  RESERVED_V18: readonly string[];

  norm(spec: string): string;
  combo(event: KeyboardEvent): string;
  /**
   * Returns the id of the command that has this key combination. Commands that use the combination only while their
   * `when` returns true are ignored.
   */
  owner(spec: string): string | undefined;

  defaults(id: string): string[];
  /** Returns the command's current shortcuts: the user's own, or else the default ones. */
  get(id: string): string[];
  isCustom(id: string): boolean;
  /** Returns the first of the command's current shortcuts, or an empty string. */
  label(id: string): string;
  labelAll(id: string): string;
  list(): { id: string; category: string; label: string; shortcut: string }[];
  groups(): { category: string; items: KeymapItem[] }[];
  /** Whether the user is holding the command's key. */
  holding(id: string): boolean;

  set(id: string, specs: KeySpec): void;
  /**
   * Sets one of the command's shortcuts. `slot` is the position in the list of its shortcuts; −1 adds a shortcut. If
   * another command has this key, returns the conflict, unless `take` or `swap` is set. `take` removes the key from
   * the other command; `swap` also gives that command the replaced key.
   */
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
  /** Replaces all of the user's shortcuts. Throws if `json` isn't a keymap. */
  importJSON(json: unknown): void;

  rebuild(): void;
  /** Returns the id of the command that the key combination runs at the moment. */
  resolve(combo: string): string | undefined;
  /**
   * Adds a handler for Escape. Handlers run by ascending `order` until one returns true. Handlers without an order
   * run in the order in which they were added.
   *
   * Returns a function that removes the handler.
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

/** The dialog in which the user sees and changes shortcuts. */
export interface ShortcutsApi {
  open(): void;
}

/** Handlers that may use Escape before it clears the selection. They run until one returns true. */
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

/** The keymap. The files of this folder fill this object. */
export const Keyboard = {} as KeyboardApi;
App.Keyboard = Keyboard;
