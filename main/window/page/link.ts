import type { Call, PageConfig, Reply } from "./config";

type Post = (text: string) => void;
type Listener = (payload: unknown) => void;

const waiting = new Map<number, { done: (value: unknown) => void; fail: (error: Error) => void }>();
const listeners = new Map<string, Listener>();
let post: Post | undefined;
let next = 1;

/**
 * Stores the function that sends messages to the host and removes it from the global object. Returns false if this
 * page or frame may not call the host.
 */
export function connect(config: PageConfig): boolean {
  const scope = globalThis as unknown as Record<string | symbol, unknown>;
  const found = scope[config.binding] as Post | undefined;
  delete scope[config.binding];
  if (!found || window.top !== window || location.origin !== config.origin) return false;
  post = found;
  return true;
}

/** Returns the only file, or an object with all files by their names if the reply contains names. */
function fileOrFiles(files: File[], names: unknown): File | Record<string, File | undefined> | undefined {
  return Array.isArray(names) ? Object.fromEntries(names.map((name, i) => [name, files[i]])) : files[0];
}

/** Handles a reply or an event from the host. */
export function receive(reply: Reply, files?: File[]): void {
  if ("event" in reply) {
    listeners.get(reply.event)?.(reply.payload);
    return;
  }
  const call = waiting.get(reply.i);
  waiting.delete(reply.i);
  if ("e" in reply) call?.fail(new DOMException(reply.e.message, reply.e.name));
  else call?.done(files ? fileOrFiles(files, reply.v) : reply.v);
}

export function call<T>(channel: string, ...args: unknown[]): Promise<T> {
  return new Promise<T>((done, fail) => {
    const i = next++;
    waiting.set(i, { done: done as (value: unknown) => void, fail });
    post?.(JSON.stringify({ i, m: channel, a: args } satisfies Call));
  });
}

/** Sets the callback for an event. Each event has one callback; a new one replaces the old one. */
export function listen<T>(event: string, callback: (payload: T) => void): void {
  listeners.set(event, callback as Listener);
}
