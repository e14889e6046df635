/** Types only: the page's script and the host are built into separate files that share no code. */
import type { SvlNative } from "../../bridge-types";
import type { Question, WindowKind } from "../api";

/** What the host tells the script that it puts into its pages. */
export interface PageConfig {
  kind: WindowKind;
  origin: string;
  /** Name of the function through which the page posts to the host; gone before the page's own scripts run. */
  binding: string;
  /** Name of the symbol under which the page's global object holds the `Receiver`. */
  receiver: string;
  titlePrefix: string;
  /** Members that this machine cannot serve. */
  absent: (keyof SvlNative)[];
}

/** Page to host: id, channel, arguments. An id of 0 wants no reply. */
export interface Call {
  i: number;
  m: string;
  a: unknown[];
}

/** Host to page: the reply to a call, with a value, a file or an error; or an event. The value names several files. */
export type Reply =
  | { i: number; v?: unknown }
  | { i: number; e: { name: string; message: string } }
  | { event: string; payload: unknown };

/** What the host calls in the page. */
export interface Receiver {
  receive(reply: Reply, files?: File[]): void;
  ask(question: Question): Promise<boolean>;
  /** Stores what can be stored; nobody is asked. */
  settle(): Promise<boolean>;
  /** Opens a window, which the page itself cannot. */
  open(address: string, features: string): void;
  /** Lets the page open a window of its own, for which it has said how. */
  openOwn(): Promise<void>;
}
