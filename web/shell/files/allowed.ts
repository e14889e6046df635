import { App } from "../../core/app";

/** Whether the browser's own pickers can be shown here at all; whether it has them is another question. */
export function pickersAllowed(): boolean {
  if (App.env.kind === "desktop") return true;
  return !navigator.webdriver && isSecureContext && window.top === window && !App.Touch?.on;
}

/** The user closed the dialog without an answer. */
export const isCancel = (error: unknown): boolean => (error as Error | null)?.name === "AbortError";
