/*
 * Provides the method tables for general objects, functions and regular expressions. Function
 * methods rearrange their arguments and pass them to the function's own `run`, while pattern
 * methods share `exec`.
 */
import { countStepsForLength } from "../budget";
import { textOf } from "../convert";
import { failType } from "../failure";
import { ScriptFunction, ScriptRegExp, type Value } from "../things";
import { exec } from "./find";
import { methods } from "./table";

const itself = (self: Value) => self;

/** Methods that scripts can call on every object. */
export const OBJECT = methods<Value>({ toString: (self) => textOf(self), valueOf: itself }, itself);

const runOf = (self: Value) => (self instanceof ScriptFunction ? self.run : failType("Chỉ hàm mới gọi được"));

export const FUNC = methods<Value>(
  {
    // Arguments that are not an array count as none. An array is copied, so the called function
    // gets its own argument list.
    apply(self, [to, args]) {
      const given = Array.isArray(args) ? args.slice() : [];
      countStepsForLength(given.length);
      return runOf(self)(given, to);
    },
    // After `f.bind(o, 1)`, a call with 2 runs `f` with 1 and 2 on `o`, whatever object it is
    // called on.
    bind(self, [to, ...first]) {
      const run = runOf(self);
      return new ScriptFunction("bound", (args) => run([...first, ...args], to));
    },
    call: (self, [to, ...args]) => runOf(self)(args, to),
    toString: (self) => textOf(self),
    valueOf: itself,
  },
  itself,
);

export const PATTERN = methods<ScriptRegExp>(
  {
    exec: (pattern, [text]) => exec(pattern, textOf(text)),
    // With the flag `g` or `y`, this moves `lastIndex` as `exec` does, so repeated calls on one
    // text can differ.
    test: (pattern, [text]) => exec(pattern, textOf(text)) !== null,
    toString: (pattern) => textOf(pattern),
    valueOf: (pattern) => pattern,
  },
  (self) => (self instanceof ScriptRegExp ? self : failType("Giá trị không phải là biểu thức chính quy")),
);
