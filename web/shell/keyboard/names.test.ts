import { expect, test } from "vitest";
import { combosOf, type KeyPress, names } from "./names";

function press(text: string, key: string, code = ""): KeyPress {
  const down = (name: string) => text.split(" ").includes(name);
  return {
    key,
    code,
    ctrlKey: down("ctrl"),
    metaKey: down("meta"),
    altKey: down("alt"),
    shiftKey: down("shift"),
  };
}

test.each([
  ["shift", "!", "Digit1", "Shift+1"],
  ["shift", "{", "BracketLeft", "{"],
  ["shift ctrl", "Z", "KeyZ", "Ctrl+Shift+Z"],
  ["meta", "s", "KeyS", "Ctrl+S"],
  // The keyboard layout decides: on AZERTY, the key at the position of Q types A.
  ["", "a", "KeyQ", "A"],
  // A Cyrillic layout types no Latin letter, so the position of the key decides.
  ["ctrl", "я", "KeyZ", "Ctrl+Z"],
  ["alt", "®", "KeyR", "Alt+R"],
  ["", "Process", "KeyR", "R"],
  ["", "Process", "Numpad4", "4"],
  ["ctrl", "Dead", "BracketLeft", "Ctrl+["],
  ["", "ơ", "BracketRight", "]"],
  ["", "+", "NumpadAdd", "Plus"],
  ["shift", "+", "Equal", "Shift+Plus"],
  ["", " ", "Space", "Space"],
  ["ctrl shift alt", "ArrowLeft", "ArrowLeft", "Ctrl+Alt+Shift+Left"],
  ["shift", "F1", "F1", "Shift+F1"],
  ["", "Escape", "Escape", "Esc"],
])("the press %s %s (%s) is %s", (modifiers, key, code, combo) => {
  expect(names.combo(press(modifiers, key, code))).toBe(combo);
});

test.each([
  ["ctrl+shift+z", "Ctrl+Shift+Z"],
  ["Shift+Ctrl+Z", "Ctrl+Shift+Z"],
  ["Cmd+Shift+Z", "Ctrl+Shift+Z"],
  ["Ctrl++", "Ctrl+Plus"],
  ["+", "Plus"],
  ["Meta+K", "K"],
  ["alt+Delete", "Alt+Delete"],
])("the key text %s means %s", (spec, combo) => {
  expect(names.norm(spec)).toBe(combo);
});

test("a command's keys may be none, one or several", () => {
  expect(combosOf(undefined)).toEqual([]);
  expect(combosOf("ctrl+p")).toEqual(["Ctrl+P"]);
  expect(combosOf(["delete", "", "x"])).toEqual(["delete", "X"]);
});
