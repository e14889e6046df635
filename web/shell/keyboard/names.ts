import type { KeySpec } from "../../core/defs";

/** The fields of a keyboard event from which the name of a key press is built. */
export type KeyPress = Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey">;

const NAMES: Record<string, string> = {
  " ": "Space",
  ArrowLeft: "Left",
  ArrowRight: "Right",
  ArrowUp: "Up",
  ArrowDown: "Down",
  Escape: "Esc",
  // "+" separates the parts of a combo, so the plus key needs another name.
  "+": "Plus",
};

const CODE_KEYS: Record<string, string> = {
  Minus: "-",
  Equal: "=",
  BracketLeft: "[",
  BracketRight: "]",
  Comma: ",",
  Period: ".",
  Slash: "/",
  Semicolon: ";",
  Quote: "'",
  Backquote: "`",
  Backslash: "\\",
};

const UNUSABLE = new Set(["Process", "Unidentified", "Dead"]);
const MODIFIERS = new Set(["Control", "Shift", "Alt", "Meta", "AltGraph", "CapsLock", "OS"]);

/** Whether the key is a modifier, which can't be a shortcut by itself. */
export const isModifier = (key: string): boolean => MODIFIERS.has(key);

/**
 * Returns the name of a key. Normally this is the key's value, so that every keyboard layout works. If the value
 * isn't a letter or digit (Alt may type "®", and an input method reports "Process"), the key's position is used.
 */
function keyName({ key, code }: KeyPress): string {
  if (/^[a-z0-9]$/i.test(key)) return key;
  const placed = /^(?:Key([A-Z])|Digit([0-9]))$/.exec(code);
  if (placed) return placed[1] ?? placed[2] ?? key;
  if (!key || UNUSABLE.has(key) || (key.length === 1 && key > "\x7f")) {
    return /^Numpad([0-9])$/.exec(code)?.[1] ?? CODE_KEYS[code] ?? key;
  }
  return key;
}

const upper = (name: string): string => (name.length === 1 ? name.toUpperCase() : name);

function join(ctrl: boolean, alt: boolean, shift: boolean, name: string): string {
  return `${ctrl ? "Ctrl+" : ""}${alt ? "Alt+" : ""}${shift ? "Shift+" : ""}${name}`;
}

export const names = {
  combo(event: KeyPress): string {
    const key = keyName(event);
    const name = upper(NAMES[key] ?? key);
    // Punctuation already includes Shift: Shift+[ arrives as "{".
    const shift = event.shiftKey && (name.length > 1 || /[A-Z0-9]/.test(name));
    return join(event.ctrlKey || event.metaKey, event.altKey, shift, name);
  },

  norm(spec: string): string {
    const parts = spec.split("+");
    const name = upper(parts.pop() || "Plus");
    const modifiers = parts.map((part) => part.toLowerCase());
    const ctrl = modifiers.includes("ctrl") || modifiers.includes("cmd");
    return join(ctrl, modifiers.includes("alt"), modifiers.includes("shift"), name);
  },
};

/** Returns one or several shortcuts in their normalised form. */
export function combosOf(specs: KeySpec | undefined): string[] {
  const list = Array.isArray(specs) ? specs : [specs];
  return list.filter((spec) => !!spec).map((spec) => names.norm(String(spec)));
}
