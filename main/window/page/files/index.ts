/**
 * The script of the host's own file dialog. It is built into a separate file, which the host runs in an isolated
 * script context before the page's own scripts.
 */
import type { FileDialog, Opening, Reply, Step } from "../../files/types";
import { keepKeys } from "./keys";
import { Panel } from "./panel";

let panel: Panel | undefined;
let answer: ((step: Step) => void) | undefined;
/** True if the user cancelled while the host was still working on the previous step. */
let cancelled = false;

/**
 * Sends the user's next step to the host. While the host works on a step, further steps are ignored, except
 * cancelling.
 */
function sendStep(step: Step): void {
  if (step === null) {
    cancelled = true;
    close();
  }
  answer?.(step);
  answer = undefined;
}

function close(): void {
  panel?.remove();
  panel = undefined;
}

const nextStep = () =>
  new Promise<Step>((done) => {
    if (cancelled) done(null);
    else answer = done;
  });

const dialog: FileDialog = {
  open(opening: Opening) {
    close();
    cancelled = false;
    panel = new Panel(opening, sendStep);
    return nextStep();
  },
  next(reply: Reply) {
    panel?.showReply(reply);
    return nextStep();
  },
  close,
};

Object.defineProperty(globalThis, "kivrelFiles", { value: dialog });
keepKeys((event) => panel?.handleKey(event));
