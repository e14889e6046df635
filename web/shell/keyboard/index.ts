import { Keyboard, type KeyboardApi } from "./api";
import { dispatch } from "./dispatch";
import { hold } from "./hold";
import { keymap } from "./keymap";
import { names } from "./names";
import { store } from "./store";

Object.assign(Keyboard, {
  ...names,
  ...store,
  ...keymap,
  ...hold,
  ...dispatch,
} satisfies KeyboardApi);
