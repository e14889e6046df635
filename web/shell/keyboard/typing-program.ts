/**
 * Milliseconds to wait after a Backspace until its command runs. If a letter arrives meanwhile, the Backspace came
 * from an input method program, and the command is cancelled.
 *
 * On Windows, most such programs for Vietnamese replace letters by sending Backspaces and new letters, even if no
 * text is being edited: typing A and S arrives as A, Backspace, "á".
 */
const REPLACEMENT_DELAY_MS = 30;
/**
 * Key combinations with which an input method program erases the letter that it replaces. Some programs select the
 * letter with Shift+Left and overwrite it.
 */
export const ERASING: readonly string[] = ["Backspace", "Shift+Backspace", "Shift+Left"];
/**
 * Input method programs replace a key press by a letter of their own. The release of the pressed key still arrives. It
 * is recognised if it comes at most this many milliseconds after the letter.
 */
const MAX_RELEASE_DELAY_MS = 1000;

interface DelayedCommand {
  run(): void;
  timer: ReturnType<typeof setTimeout>;
}

let delayedCommands: DelayedCommand[] = [];
/**
 * Time at which an input method program last sent a letter while no text field had the focus. In milliseconds, as in
 * `event.timeStamp`.
 */
let lastProgramLetterAt = Number.NEGATIVE_INFINITY;
const pressedKeys = new Set<string>();

const isNonAscii = (key: string): boolean => key.length === 1 && key > "\x7f";

/**
 * Whether a letter was sent by a program, such as an input method, and not typed on the keyboard. Letters from
 * programs have no key position, and some browsers don't even report the letter.
 */
function isSentByProgram({ key, code }: KeyboardEvent): boolean {
  return (!code && (key.length === 1 || key === "Unidentified")) || isNonAscii(key);
}

function cancelDelayed(): void {
  for (const { timer } of delayedCommands) clearTimeout(timer);
  delayedCommands = [];
}

/**
 * Runs the command for Backspace after a short delay. Input method programs also send Backspace, to replace a letter.
 * In this case the new letter follows at once, and the command is cancelled.
 */
export function unlessReplaced(run: () => void): void {
  const one: DelayedCommand = {
    run,
    timer: setTimeout(() => {
      delayedCommands = delayedCommands.filter((other) => other !== one);
      run();
    }, REPLACEMENT_DELAY_MS),
  };
  delayedCommands.push(one);
}

/** Runs delayed commands at once, because the next input may depend on them. */
export function runDelayedCommands(): void {
  const due = delayedCommands;
  cancelDelayed();
  for (const { run } of due) run();
}

/**
 * Whether an input method program has sent this key press to replace the letter before. Such programs first send
 * Backspaces to erase the letter, so the commands for these Backspaces are cancelled here.
 */
export function isReplacement(event: KeyboardEvent): boolean {
  const { key, timeStamp, ctrlKey, altKey, metaKey } = event;
  if (ctrlKey || altKey || metaKey || !isSentByProgram(event)) return false;
  const isReplacing = delayedCommands.length > 0 || timeStamp - lastProgramLetterAt < REPLACEMENT_DELAY_MS;
  if (!isReplacing && key.length === 1 && !isNonAscii(key)) return false;
  cancelDelayed();
  lastProgramLetterAt = timeStamp;
  return isReplacing;
}

/**
 * Call this for each press and release of a key. Returns true if a key is released whose press never arrived, because
 * an input method program has replaced the press by a letter.
 */
export function isReleaseOfReplacedKey({ type, code, timeStamp }: KeyboardEvent): boolean {
  if (type === "keydown") pressedKeys.add(code);
  else if (
    !pressedKeys.delete(code) &&
    /^(Key|Digit|Bracket)/.test(code) &&
    timeStamp - lastProgramLetterAt < MAX_RELEASE_DELAY_MS
  ) {
    lastProgramLetterAt = Number.NEGATIVE_INFINITY;
    return true;
  }
  return false;
}
