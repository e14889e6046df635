/**
 * This file holds types only, because the host and its script in the page are built into separate files that share no
 * code.
 */
import type { SvlNative } from "../../bridge-types";
import type { Question, WindowKind } from "../api";

/** Settings that the host passes to its script in the page. */
export interface PageConfig {
  kind: WindowKind;
  origin: string;
  /**
   * Name of the global function that sends messages to the host. It is deleted before the page's own scripts run, so
   * only the host's script can call it.
   */
  binding: string;
  /** Name of the symbol under which the global object holds the `Receiver`. */
  receiver: string;
  titlePrefix: string;
  /** Members of `svlNative` that this machine can't serve. */
  absent: (keyof SvlNative)[];
}

/** A message from the page to the host: `i` is the call's id, `m` the channel and `a` the arguments. */
export interface Call {
  i: number;
  m: string;
  a: unknown[];
}

/**
 * A message from the host to the page: an event, or the reply to call `i` with a value `v` or an error `e`. If the
 * reply contains several files, `v` holds their names.
 */
export type Reply =
  | { i: number; v?: unknown }
  | { i: number; e: { name: string; message: string } }
  | { event: string; payload: unknown };

/** The functions in the page that the host calls. */
export interface Receiver {
  receive(reply: Reply, files?: File[]): void;
  ask(question: Question): Promise<boolean>;
  /** Covers the page with a notice. Resolves when the user clicks its button, or when `uncover` is called. */
  cover(notice: Question): Promise<unknown>;
  uncover(): Promise<void>;
  /** Saves what can be saved without asking the user. Resolves to true if no unsaved changes are left. */
  settle(): Promise<boolean>;
  /** Opens a browser window. The page itself can't, because the host's script replaces `window.open`. */
  open(address: string, features: string): void;
  /** Calls the function that the page passed to `openBarWindow`, so that the page can open its own small window. */
  openOwn(): Promise<void>;
}
