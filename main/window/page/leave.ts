import type { LeaveReason } from "../../bridge-types";
import type { Question } from "../api";
import { ask } from "./question";

/** What the page gets for storing its work before the user is asked. */
const PATIENCE = 5000;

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

/** Stores what can be stored; true when nothing is left that could be lost. */
export const settled = async (): Promise<boolean> => (await ready?.().catch(() => false)) ?? false;

function settledSoon(): Promise<boolean> {
  const late = new Promise<false>((done) => setTimeout(done, PATIENCE, false));
  return Promise.race([settled(), late]);
}

function questionNow(usual: Question): Question {
  const question = { ...usual, ...reason?.() };
  return { ...question, detail: `${question.detail} ${rest?.() ?? ""}`.trim() };
}

/** Whether the page may go after it held back its leaving: everything is stored by now, or the user says so. */
export function mayLeave(question: Question): Promise<boolean> {
  asking ??= settledSoon()
    .then((leave) => leave || ask(questionNow(question)))
    .finally(() => {
      asking = undefined;
    });
  return asking;
}
