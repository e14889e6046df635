/**
 * The host's own file dialog. It is built into a file of its own, which the host runs in a script context apart from
 * the page's, before the page's own scripts.
 */
import type { FileDialog, Opening, Reply, Step } from "../../files/types";
import { keepKeys } from "./keys";
import { Panel } from "./panel";

let panel: Panel | undefined;
let answer: ((step: Step) => void) | undefined;
/** The user gave up while the host was still looking. */
let over = false;

/** One wish at a time: what is pressed while the host works is left out, except giving up. */
function want(step: Step): void {
  if (step === null) {
    over = true;
    close();
  }
  answer?.(step);
  answer = undefined;
}

function close(): void {
  panel?.remove();
  panel = undefined;
}

const wish = () =>
  new Promise<Step>((done) => {
    if (over) done(null);
    else answer = done;
  });

const dialog: FileDialog = {
  open(opening: Opening) {
    close();
    over = false;
    panel = new Panel(opening, want);
    return wish();
  },
  next(reply: Reply) {
    panel?.take(reply);
    return wish();
  },
  close,
};

Object.defineProperty(globalThis, "kivrelFiles", { value: dialog });
keepKeys((event) => panel?.key(event));
