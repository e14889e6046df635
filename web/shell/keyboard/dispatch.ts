import { App } from "../../core/app";
import { reg } from "../../core/registry";
import { firstInput, type InputEventName } from "../../ui/first-input";
import { inOrder, isBusy } from "../../ui/input-order";
import { OWN_ALT, OWN_ESCAPE } from "../../ui/modal";
import { escapeHandlers, Keyboard, type KeyboardApi } from "./api";
import { suppressBrowserKeys } from "./browser-keys";
import { dialogOpen, isField, isTyping, leaveButton, leaveChosen, leaveFieldOnPress, unfocus } from "./focus";
import { releasesHold, startHold, trackAlt, trackPointer } from "./hold";
import { isModifier } from "./names";
import { ERASING, finishWaiting, isReplacement, unlessReplaced, wasTakenAway } from "./typing-program";

/** What acts although a field has the focus: saving, opening, exporting, importing, composition settings. */
const ALLOW_IN_INPUT = new Set(["Ctrl+S", "Ctrl+O", "Ctrl+M", "Ctrl+I", "Ctrl+K"]);

const isHold = (id: string): boolean => !!reg.commands.get(id)?.hold;

/** Alt with a letter or digit types nothing, so such a shortcut works inside fields too. AltGr does type. */
function isAltShortcut(event: KeyboardEvent, combo: string): boolean {
  if (!event.altKey || event.ctrlKey || event.metaKey || event.getModifierState("AltGraph")) return false;
  if ((event.target as Element).closest?.(`[${OWN_ALT}]`)) return false;
  return /^Alt\+(Shift\+)?[A-Z0-9]$/.test(combo) && Keyboard.resolve(combo) !== undefined;
}

/** Listens at the window, before every dialog: Esc is to end the recording only. */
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

const SAVING = ["project.save", "project.saveAs"];

/**
 * Fields keep their keys to themselves, but who saves while typing must not be left believing that it worked. The
 * field keeps the focus, so that typing can go on; only a number that is still being written has to be finished.
 */
function pressSaveInField(event: KeyboardEvent): boolean {
  if (Keyboard.recorder || dialogOpen() || !isField(event.target)) return false;
  const id = Keyboard.resolve(Keyboard.combo(event));
  if (id === undefined || !SAVING.includes(id) || (!event.ctrlKey && !event.metaKey)) return false;
  event.preventDefault();
  event.stopPropagation();
  const field = event.target as HTMLElement;
  if (field.matches(`[${OWN_ESCAPE}]`)) field.blur();
  if (!event.repeat) App.runCommand(id);
  return true;
}

function pressHold(event: KeyboardEvent): void {
  if (Keyboard.recorder || isModifier(event.key) || dialogOpen()) return;
  const id = Keyboard.resolve(Keyboard.combo(event));
  if (id === undefined || !isHold(id) || Keyboard.isTyping(event.target)) return;
  event.preventDefault();
  event.stopPropagation();
  Keyboard.unfocus(event.target);
  if (event.repeat) return;
  // A hold that still stands has lost its release, for example to another window.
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
  finishWaiting();
  if (Keyboard.held) Keyboard.held.moved = true;
  leaveFieldOnPress(event.target);
}

/** In a field most keys belong to the field. Answers whether the key may go on to the commands. */
function passesField(event: KeyboardEvent, combo: string): boolean {
  if (!isField(event.target)) return true;
  const field = event.target as HTMLElement;
  if (isAltShortcut(event, combo)) {
    // Commits the value being written.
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
    if (wasTakenAway(event)) Keyboard.onKey(event);
  });
  watch("pointer-place", 40, ["pointermove"], trackPointer);
  document.addEventListener(
    "keydown",
    (event) => pressAltInField(event) || pressSaveInField(event) || pressHold(event),
    capture,
  );
  document.addEventListener("keyup", releaseHold, capture);
  document.addEventListener("keydown", (event) => Keyboard.onKey(event));
  document.addEventListener("keyup", (event) => Keyboard.onKeyUp(event));
  document.addEventListener("pointerdown", pressPointer, capture);
  document.addEventListener("change", leaveChosen);
  window.addEventListener("blur", () => Keyboard.endHold({ cancel: true }));
}

let unnamed = 0;

/** From key presses to commands. */
export const dispatch = {
  recorder: null,
  escapeHandlers,
  isTyping,
  unfocus,

  onEscape(run, place) {
    return Keyboard.escapeHandlers.add({ ...(place ?? { id: `#${++unnamed}` }), run });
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
    if (isModifier(event.key) || dialogOpen()) return;
    const combo = Keyboard.combo(event);
    if (!passesField(event, combo)) return;
    // What the key means may depend on what is still being looked for.
    if (isBusy() && !isHold(Keyboard.resolve(combo) ?? "")) {
      event.preventDefault();
      inOrder(() => Keyboard.onKey(event));
      return;
    }
    if (isReplacement(event)) return event.preventDefault();
    const mayErase = ERASING.includes(combo);
    if (!mayErase) finishWaiting();
    if (combo === "Esc" && Keyboard.runEscape()) {
      event.preventDefault();
      return;
    }
    const id = Keyboard.resolve(combo);
    if (id === undefined) return;
    event.preventDefault();
    if (isHold(id)) {
      if (event.repeat || Keyboard.held) return;
      leaveButton();
      startHold(id, event);
      return;
    }
    // Holding a tool's key chooses it once; holding an arrow repeats its command.
    if (event.repeat && id.startsWith("tool.")) return;
    leaveButton();
    if (mayErase) unlessReplaced(() => App.runCommand(id));
    else App.runCommand(id);
  },

  onKeyUp(event) {
    if (releasesHold(event)) Keyboard.endHold();
  },
} satisfies Partial<KeyboardApi>;
