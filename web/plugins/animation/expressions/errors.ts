import { App } from "../../../core/app";
import { keyOf } from "./running";

declare module "../../../core/events" {
  interface Events {
    /** The error of an expression has changed. Null means that the expression works again. */
    "expr:error": { key: string; msg: string | null };
  }
}

/** The error message of each failing expression, by layer and property. */
const messages = new Map<string, string>();

export const allErrors = (): ReadonlyMap<string, string> => messages;

export const errorOf = (layerId: string, prop: string): string | null =>
  messages.get(keyOf(layerId, prop)) ?? null;

export function recordError(key: string, msg: string | null): void {
  const before = messages.get(key) ?? null;
  if (before === msg) return;
  if (msg === null) messages.delete(key);
  else messages.set(key, msg);
  App.emit("expr:error", { key, msg });
}

App.on("project:changed", ({ reset, restored }) => {
  if (reset || restored) messages.clear();
});
