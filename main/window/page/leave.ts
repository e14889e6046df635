import type { LeaveReason } from "../../bridge-types";
import type { Question } from "../api";
import { ask } from "./question";

/** Milliseconds that the page has for saving its work before the user is asked. */
const SAVE_TIMEOUT_MS = 5000;

let ready: (() => Promise<boolean>) | undefined;
let rest: (() => string) | undefined;
let reason: (() => LeaveReason | undefined) | undefined;
let asking: Promise<boolean> | undefined;

export function onLeave(
  callback: () => Promise<boolean>,
  more?: () => string,
  why?: () => LeaveReason | undefined,
): void {
  ready = callback;
  rest = more;
  reason = why;
}

/** Saves what can be saved. Resolves to true if no unsaved changes are left. */
export const saveChanges = async (): Promise<boolean> => (await ready?.().catch(() => false)) ?? false;

function saveWithinTimeout(): Promise<boolean> {
  const timeout = new Promise<false>((done) => setTimeout(done, SAVE_TIMEOUT_MS, false));
  return Promise.race([saveChanges(), timeout]);
}

function questionNow(usual: Question): Question {
  const question = { ...usual, ...reason?.() };
  return { ...question, detail: `${question.detail} ${rest?.() ?? ""}`.trim() };
}

/** Returns whether the page may close: either all changes could be saved, or the user agrees to lose them. */
export function mayLeave(question: Question): Promise<boolean> {
  asking ??= saveWithinTimeout()
    .then((leave) => leave || ask(questionNow(question)))
    .finally(() => {
      asking = undefined;
    });
  return asking;
}
