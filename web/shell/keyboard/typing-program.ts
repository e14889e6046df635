/**
 * The programs with which most people type Vietnamese on Windows send no composition. They take a key away and send
 * Backspaces and new letters in its place, also to a page in which no text is being written: A and S arrive as A,
 * Backspace, "á". Whose a Backspace was shows only by what follows it.
 */
const AT_ONCE = 30;
/** Some select the letter in browsers instead, and write over it. */
export const ERASING: readonly string[] = ["Backspace", "Shift+Backspace", "Shift+Left"];
/** The key that was taken away is still let go of as itself, when the finger leaves it. */
const LET_GO = 1000;

interface Waiting {
  run(): void;
  timer: ReturnType<typeof setTimeout>;
}

let waiting: Waiting[] = [];
/** When the program last sent a letter to somewhere that is no text field. */
let wrote = Number.NEGATIVE_INFINITY;
const down = new Set<string>();

const isForeign = (key: string): boolean => key.length === 1 && key > "\x7f";

/** Such letters come from no place on the keyboard; some browsers don't tell which letter it is either. */
function isSent({ key, code }: KeyboardEvent): boolean {
  return (!code && (key.length === 1 || key === "Unidentified")) || isForeign(key);
}

function drop(): void {
  for (const { timer } of waiting) clearTimeout(timer);
  waiting = [];
}

/** Runs what Backspace is for, unless the next letter shows that no finger pressed it. */
export function unlessReplaced(run: () => void): void {
  const one: Waiting = {
    run,
    timer: setTimeout(() => {
      waiting = waiting.filter((other) => other !== one);
      run();
    }, AT_ONCE),
  };
  waiting.push(one);
}

/** Other input counts on what was asked for before it. */
export function finishWaiting(): void {
  const due = waiting;
  drop();
  for (const { run } of due) run();
}

/** True when the key press is part of what the program sends in place of a key; the Backspaces before it are too. */
export function isReplacement(event: KeyboardEvent): boolean {
  const { key, timeStamp, ctrlKey, altKey, metaKey } = event;
  if (ctrlKey || altKey || metaKey || !isSent(event)) return false;
  const goesOn = waiting.length > 0 || timeStamp - wrote < AT_ONCE;
  if (!goesOn && key.length === 1 && !isForeign(key)) return false;
  drop();
  wrote = timeStamp;
  return goesOn;
}

/** Keeps the book of pressed keys. True when a key is let go of that the program had taken away. */
export function wasTakenAway({ type, code, timeStamp }: KeyboardEvent): boolean {
  if (type === "keydown") down.add(code);
  else if (!down.delete(code) && /^(Key|Digit|Bracket)/.test(code) && timeStamp - wrote < LET_GO) {
    wrote = Number.NEGATIVE_INFINITY;
    return true;
  }
  return false;
}
