import type { LeaveReason } from "../../bridge-types";
import type { Question } from "../api";
import { ask } from "./question";

/**
 * Milliseconds that the page gets to save its work when the user closes the window. If saving takes longer, the user
 * is asked whether to close the window anyway.
 */
const SAVE_TIMEOUT_MS = 5000;

let saveAll: (() => Promise<boolean>) | undefined;
let extraText: (() => string) | undefined;
let otherQuestion: (() => Promise<LeaveReason | undefined>) | undefined;
let asking: Promise<boolean> | undefined;

export function onLeave(
  callback: () => Promise<boolean>,
  more?: () => string,
  why?: () => Promise<LeaveReason | undefined>,
): void {
  saveAll = callback;
  extraText = more;
  otherQuestion = why;
}

/** Saves what can be saved. Resolves to true if no unsaved changes are left. */
export const saveChanges = async (): Promise<boolean> => (await saveAll?.().catch(() => false)) ?? false;

function saveWithinTimeout(): Promise<boolean> {
  const timeout = new Promise<false>((done) => setTimeout(done, SAVE_TIMEOUT_MS, false));
  return Promise.race([saveChanges(), timeout]);
}

async function questionNow(usual: Question): Promise<Question> {
  const question = { ...usual, ...(await otherQuestion?.()) };
  return { ...question, detail: `${question.detail} ${extraText?.() ?? ""}`.trim() };
}

/** Returns whether the page may close: either all changes could be saved, or the user agrees to lose them. */
export function mayLeave(question: Question): Promise<boolean> {
  asking ??= saveWithinTimeout()
    .then(async (leave) => leave || ask(await questionNow(question)))
    .finally(() => {
      asking = undefined;
    });
  return asking;
}
