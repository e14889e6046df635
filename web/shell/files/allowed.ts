import { App } from "../../core/app";

/** Whether the browser's own file dialogs may be used here. This doesn't tell whether the browser has them. */
export function pickersAllowed(): boolean {
  if (App.env.kind === "desktop") return true;
  return !navigator.webdriver && isSecureContext && window.top === window && !App.Touch?.on;
}

/** Whether the error means that the user cancelled the browser's file dialog. */
export const isCancel = (error: unknown): boolean => (error as Error | null)?.name === "AbortError";
