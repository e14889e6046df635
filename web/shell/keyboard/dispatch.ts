import { App } from "../../core/app";
import { reg } from "../../core/registry";
import { firstInput, type InputEventName } from "../../ui/first-input";
import { applyTyped } from "../../ui/focus-now";
import { inOrder, isBusy } from "../../ui/input-order";
import { OWN_ALT, topModal } from "../../ui/modal";
import { isTyping } from "../../ui/typing";
import { escapeHandlers, Keyboard, type KeyboardApi } from "./api";
import { suppressBrowserKeys } from "./browser-keys";
import {
  dialogOpen,
  isClosedList,
  isField,
  leaveButton,
  leaveChosen,
  leaveFieldOnDrop,
  leaveFieldOnPress,
  unfocus,
} from "./focus";
import { releasesHold, startHold, trackAlt, trackPointer } from "./hold";
import { pressLate, trackFocus } from "./late-keys";
import { isModifier } from "./names";
import {
  ERASING,
  isReleaseOfReplacedKey,
  isReplacement,
  runDelayedCommands,
  unlessReplaced,
} from "./typing-program";

/** Shortcuts that also work in text fields: save, open, export, import and composition settings. */
const ALLOW_IN_INPUT = new Set(["Ctrl+S", "Ctrl+O", "Ctrl+M", "Ctrl+I", "Ctrl+K"]);

const REMOVING_KEYS = ["Delete", "Backspace", "Ctrl+X"];

const actsWhileHeld = (id: string): boolean => !!reg.commands.get(id)?.hold;

function runShortcut(id: string): void {
  const { byKey } = reg.commands.get(id) ?? {};
  if (byKey) byKey();
  else App.runCommand(id);
}

/**
 * Whether the key is a shortcut with Alt and a letter or digit. Such keys type no character, so they also work in
 * text fields. AltGr types characters and doesn't count.
 */
function isAltShortcut(event: KeyboardEvent, combo: string): boolean {
  if (!event.altKey || event.ctrlKey || event.metaKey || event.getModifierState("AltGraph")) return false;
  if ((event.target as Element).closest?.(`[${OWN_ALT}]`)) return false;
  return /^Alt\+(Shift\+)?[A-Z0-9]$/.test(combo) && Keyboard.resolve(combo) !== undefined;
}

/**
 * Passes key presses to the function that records a new shortcut. This listener is on the window and runs before
 * those of dialogs, so Escape ends only the recording.
 */
function record(event: KeyboardEvent): void {
  if (!Keyboard.recorder?.(event)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

function pressAltInField(event: KeyboardEvent): boolean {
  if (Keyboard.recorder || dialogOpen() || !isField(event.target)) return false;
  if (!isAltShortcut(event, Keyboard.combo(event))) return false;
  Keyboard.onKey(event);
  event.stopPropagation();
  return true;
}

const SAVE_COMMANDS = ["project.save", "project.saveAs"];

/**
 * Saves the project, with the text typed so far, when Ctrl+S is pressed inside a text field. Returns true if the key
 * press was handled.
 */
function pressSaveInField(event: KeyboardEvent): boolean {
  if (Keyboard.recorder || dialogOpen() || !isField(event.target)) return false;
  const id = Keyboard.resolve(Keyboard.combo(event));
  if (id === undefined || !SAVE_COMMANDS.includes(id) || (!event.ctrlKey && !event.metaKey)) return false;
  event.preventDefault();
  event.stopPropagation();
  applyTyped(event.target as HTMLElement);
  if (!event.repeat) App.runCommand(id);
  return true;
}

/**
 * Handles a key press after the user has closed a list that still has the focus. The key runs its shortcut, and doesn't
 * change the list's value. Returns true if the key press was handled.
 */
function pressOnClosedList(event: KeyboardEvent): boolean {
  if (Keyboard.recorder || isModifier(event.key) || event.key === "Tab" || !isClosedList(event.target))
    return false;
  event.target.blur();
  event.preventDefault();
  event.stopPropagation();
  Keyboard.onKey(event);
  return true;
}

function pressHold(event: KeyboardEvent): void {
  if (Keyboard.recorder || isModifier(event.key) || dialogOpen()) return;
  const id = Keyboard.resolve(Keyboard.combo(event));
  if (id === undefined || !actsWhileHeld(id) || Keyboard.isTyping(event.target)) return;
  event.preventDefault();
  event.stopPropagation();
  Keyboard.unfocus(event.target);
  if (event.repeat) return;
  // If another key still counts as held, its release was lost, for example to another window.
  Keyboard.endHold({ cancel: true });
  startHold(id, event);
}

function releaseHold(event: KeyboardEvent): void {
  if (!releasesHold(event)) return;
  event.preventDefault();
  event.stopPropagation();
  Keyboard.endHold();
}

function pressPointer(event: PointerEvent): void {
  runDelayedCommands();
  if (Keyboard.held) Keyboard.held.moved = true;
  leaveFieldOnPress(event.target);
}

/** Whether a key press may run a command. While an input field has the focus, most keys belong to the field. */
function mayRunCommand(event: KeyboardEvent, combo: string): boolean {
  if (!isField(event.target) || isClosedList(event.target)) return true;
  const field = event.target as HTMLElement;
  if (isAltShortcut(event, combo)) {
    // Leaving the field applies the value that was being typed.
    field.blur();
    return true;
  }
  if (ALLOW_IN_INPUT.has(combo)) return true;
  if (event.key === "Escape") field.blur();
  return false;
}

function listen(): void {
  const capture = { capture: true };
  const watch = <E extends Event>(
    id: string,
    order: number,
    events: InputEventName[],
    see: (event: E) => void,
  ) => firstInput.add({ id, order, events, see: see as (event: Event) => void });
  watch("browser-keys", 10, ["keydown", "keyup"], suppressBrowserKeys);
  watch("key-recorder", 20, ["keydown"], record);
  watch("alt-key", 30, ["keydown", "keyup", "blur"], trackAlt);
  watch<KeyboardEvent>("taken-keys", 35, ["keydown", "keyup"], (event) => {
    if (isReleaseOfReplacedKey(event)) Keyboard.onKey(event);
  });
  watch("pointer-place", 40, ["pointermove"], trackPointer);
  document.addEventListener(
    "keydown",
    (event) =>
      pressAltInField(event) || pressSaveInField(event) || pressOnClosedList(event) || pressHold(event),
    capture,
  );
  document.addEventListener("keyup", releaseHold, capture);
  document.addEventListener("keydown", (event) => Keyboard.onKey(event));
  document.addEventListener("keyup", (event) => Keyboard.onKeyUp(event));
  document.addEventListener("pointerdown", pressPointer, capture);
  document.addEventListener("drop", leaveFieldOnDrop, capture);
  document.addEventListener("focusin", trackFocus, capture);
  document.addEventListener("change", leaveChosen);
  window.addEventListener("blur", () => Keyboard.endHold({ cancel: true }));
}

/** Runs a shortcut that works in the dialog or screen that covers the editor. */
function pressInModal(event: KeyboardEvent): void {
  const run = topModal()?.shortcuts?.[Keyboard.resolve(Keyboard.combo(event)) ?? ""];
  if (!run) return;
  event.preventDefault();
  if (!event.repeat) run();
}

let unnamedHandlers = 0;

/** Converts key presses into commands. */
export const dispatch = {
  recorder: null,
  escapeHandlers,
  isTyping,
  unfocus,

  onEscape(run, place) {
    return Keyboard.escapeHandlers.add({ ...(place ?? { id: `#${++unnamedHandlers}` }), run });
  },

  runEscape: () => !!Keyboard.escapeHandlers.first((handler) => handler.run()),

  init() {
    Keyboard.load();
    Keyboard.rebuild();
    listen();
    App.on("registry:changed", ({ kind }) => {
      if (kind === "command" || kind === "tool") Keyboard.rebuild();
    });
  },

  onKey(event) {
    if (isModifier(event.key)) return;
    if (dialogOpen()) return pressInModal(event);
    const combo = Keyboard.combo(event);
    if (!mayRunCommand(event, combo)) return;
    // If the editor is still handling earlier input, such as a click that selects a layer, run the command afterwards.
    // Commands that act as long as their key is held (`actsWhileHeld`) don't wait.
    if (isBusy() && !actsWhileHeld(Keyboard.resolve(combo) ?? "")) {
      event.preventDefault();
      inOrder(() => pressLate(event));
      return;
    }
    // Programs for typing Vietnamese replace letters by sending key presses. These must not run commands.
    if (isReplacement(event)) return event.preventDefault();
    const isErasingKey = ERASING.includes(combo);
    if (!isErasingKey) runDelayedCommands();
    if (combo === "Esc" && Keyboard.runEscape()) {
      event.preventDefault();
      return;
    }
    const id = Keyboard.resolve(combo);
    if (id === undefined) return;
    event.preventDefault();
    if (actsWhileHeld(id)) {
      if (event.repeat || Keyboard.held) return;
      leaveButton();
      startHold(id, event);
      return;
    }
    // While a key is held, it selects a tool, deletes or cuts only once. Otherwise the Delete key would first delete
    // the selected keyframes, and then their whole layer. Other held keys, such as arrows, repeat their command.
    if (event.repeat && (id.startsWith("tool.") || REMOVING_KEYS.includes(combo))) return;
    leaveButton();
    // Input method programs send Backspace to replace a letter. `unlessReplaced` waits a moment, and only runs the
    // command if no new letter follows.
    if (isErasingKey) unlessReplaced(() => runShortcut(id));
    else runShortcut(id);
  },

  onKeyUp(event) {
    if (releasesHold(event)) Keyboard.endHold();
  },
} satisfies Partial<KeyboardApi>;
